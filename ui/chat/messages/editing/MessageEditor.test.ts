// @vitest-environment happy-dom
import { mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, onTestFinished, vi } from 'vitest'
import { useActiveTextConversationSession } from '../../session/activeTextConversationSession.ts'
import MessageEditor from './MessageEditor.vue'

/**
 * Hoisted, because `vi.mock` is moved above the imports and its factory needs these functions.
 */
const { save, saveAsBranch } = vi.hoisted(() => ({ save: vi.fn(), saveAsBranch: vi.fn() }))
vi.mock('./useMessageSave.ts', () => ({ useMessageSave: () => ({ saveInPlace: save, saveAsBranch }) }))

/**
 * Mounts the editor for a message with the text "Old" and unmounts it after the test. Saving is
 * mocked, so each test decides whether it succeeds.
 */
function openEditor(role = 'user', { isBranch = false, isCrewSession = false } = {}) {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
  setActivePinia(createPinia())
  // Set after the new Pinia is active and before mounting, so that the editor finds it in its
  // store.
  useActiveTextConversationSession().activeConversation.isCrewSession = isCrewSession
  const node = { id: 'a', chatSplitId: 'split', role, content: [{ type: 'text', text: 'Old' }] }
  // `$t` gives back the key, so the tests find buttons by their translation keys.
  const global = { mocks: { $t: String }, stubs: { ButtonCustom: true } }
  const editor = mount(MessageEditor, { attachTo: document.body, props: { node: node as never, isBranch }, global })
  onTestFinished(() => editor.unmount())
  return editor
}

// Sending is offered only for a user's message, outside crew sessions and when the edit is not
// already a branch.
it.each<[string, ...Parameters<typeof openEditor>]>([
  ['cancel composer.send save', 'user'],
  ['cancel save', 'assistant'],
  ['cancel save', 'user', { isCrewSession: true }],
  ['cancel message.saveAsBranch', 'user', { isBranch: true }],
])('offers "%s" for a message of the role %s %j', (labels, ...edited) => {
  expect(openEditor(...edited).findAll('button-custom-stub').map(button => button.attributes('label')).join(' ')).toBe(labels)
})

it('asks a corrected question beside the old one, once, but only by its button', async () => {
  // Its id equals the message's `chatSplitId`, by which the editor finds where the focus goes
  // after sending.
  const composer = document.body.appendChild(Object.assign(document.createElement('textarea'), { id: 'split' }))
  onTestFinished(() => composer.remove())
  const editor = openEditor()
  const send = editor.get('[label="composer.send"]')
  saveAsBranch.mockResolvedValue(true)
  // Both clicks come before the first save has ended, and only one may count.
  await Promise.all([send.trigger('click'), send.trigger('click')])
  expect(saveAsBranch).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect(editor.emitted('close')).toHaveLength(1))
  expect(document.activeElement).toBe(composer)

  // Submitting the form saves in place; the count of branches stays at one.
  save.mockResolvedValueOnce(true)
  await editor.get('form').trigger('submit')
  expect(save).toHaveBeenCalledOnce()
  expect(saveAsBranch).toHaveBeenCalledOnce()
})

it('takes no letters of the next prompt while it saves, and the focus again if it could not', async () => {
  const composer = document.body.appendChild(document.createElement('textarea'))
  onTestFinished(() => composer.remove())
  const editor = openEditor()
  const field = editor.get('textarea')
  // Starts a save by keyboard that stays pending, and returns the function that settles it with
  // success or failure.
  const pressSave = async () => {
    const { promise, resolve } = Promise.withResolvers<boolean>()
    save.mockReturnValueOnce(promise)
    field.element.focus()
    await field.trigger('keydown', { key: 'Enter', ctrlKey: true })
    // The field has given up the focus, so keys typed during the save do not reach it.
    expect(document.activeElement).toBe(document.body)
    return async (isSaved: boolean) => {
      resolve(isSaved)
      await promise
      // One more turn of the microtask queue lets the editor react to the settled save.
      await Promise.resolve()
    }
  }

  const refuse = await pressSave()
  await refuse(false)
  // Nothing else took the focus meanwhile, so the field gets it back.
  expect(document.activeElement).toBe(field.element)

  const refuseLate = await pressSave()
  composer.focus()
  await refuseLate(false)
  expect(document.activeElement, 'the user writes elsewhere by now').toBe(composer)
  // Neither failed save may close the editor, or the user's text would be out of reach.
  expect(editor.emitted('close')).toBeUndefined()
})
