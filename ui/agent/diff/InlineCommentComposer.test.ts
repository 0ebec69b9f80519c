// @vitest-environment happy-dom
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import InlineCommentComposer from './InlineCommentComposer.vue'

// A changed place must not cost the user what is already written in the open composer.
it('goes on with a comment when other lines are selected meanwhile', async () => {
  // This storage keeps nothing, so no text can come back from it.
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
  const open = (place: string) => mount(InlineCommentComposer, { props: { range: '', place }, global: { mocks: { $t: String }, stubs: { ButtonCustom: true } } })
  const textIn = (composer: ReturnType<typeof open>) => composer.get('textarea').element.value
  const composer = open('notes.txt:2')
  await composer.get('textarea').setValue('Why?')
  await composer.setProps({ place: 'notes.txt:2-3' })
  // The second composer, opened at the first place, must be empty: the text has gone along to the
  // new lines.
  expect([textIn(composer), textIn(open('notes.txt:2'))]).toEqual(['Why?', ''])
})
