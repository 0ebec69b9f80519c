// @vitest-environment happy-dom
import { mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, onTestFinished, vi } from 'vitest'
import MessageEditor from './MessageEditor.vue'

const save = vi.hoisted(() => vi.fn())
vi.mock('./useMessageSave.ts', () => ({ useMessageSave: () => ({ saveInPlace: save }) }))

const node = { id: 'a', content: [{ type: 'text', text: 'Old' }] }

it('takes no letters of the next prompt while it saves, and the focus again if it could not', async () => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
  setActivePinia(createPinia())
  const composer = document.body.appendChild(document.createElement('textarea'))
  const editor = mount(MessageEditor, { attachTo: document.body, props: { node: node as never, isBranch: false }, global: { mocks: { $t: String }, stubs: { ButtonCustom: true } } })
  onTestFinished(() => {
    editor.unmount()
    composer.remove()
  })
  const field = editor.get('textarea')
  const pressSave = async () => {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    save.mockReturnValueOnce(promise)
    field.element.focus()
    await field.trigger('keydown', { key: 'Enter', ctrlKey: true })
    expect(document.activeElement).toBe(document.body)
    return async (isSaved: boolean) => {
      resolve(isSaved)
      await promise
      await Promise.resolve()
    }
  }

  const refuse = await pressSave()
  await refuse(false)
  expect(document.activeElement).toBe(field.element)

  const refuseLate = await pressSave()
  composer.focus()
  await refuseLate(false)
  expect(document.activeElement, 'the user writes elsewhere by now').toBe(composer)
  expect(editor.emitted('close')).toBeUndefined()
})
