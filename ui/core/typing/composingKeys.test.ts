// @vitest-environment happy-dom
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { h, ref, vModelText, withDirectives } from 'vue'
import { keepComposingKeys } from './composingKeys.ts'

it('an input method has its keys for itself, but for shortcuts', () => {
  const heard: string[] = []
  keepComposingKeys()
  // Added after `keepComposingKeys`, this listener hears only the keys that are let through to
  // later ones.
  window.addEventListener('keydown', ({ key }) => heard.push(key))
  for (const [key, ctrlKey] of [['Escape'], ['Enter'], ['ㄴ', true], ['Process', true], ['F5']] as const)
    window.dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey, isComposing: true }))
  // "Process" stays unheard even with Ctrl, while "F5" needs no Ctrl to get through.
  expect(heard).toEqual(['ㄴ', 'F5'])

  const text = ref('')
  const field = mount(() => withDirectives(h('input', { 'onUpdate:modelValue': (value: string) => text.value = value }), [[vModelText, text.value]]), { attachTo: document.body }).element as HTMLInputElement
  field.dispatchEvent(new Event('compositionstart'))
  // Setting the value fires no input event, and `vModelText` holds updates back while a word is
  // composed. So only the shortcut below can bring "한" into `text`.
  field.value = '한'
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 's', ctrlKey: true, isComposing: true, bubbles: true }))
  expect(text.value).toBe('한')
})
