/*
 * Checks that an edit made while a save or a reset is still running survives its end. The storing
 * functions are replaced by a promise that the test ends by hand, which lets it change the text in
 * between.
 */
import type { BuiltInPromptId } from '#ui/models/prompts/builtInPrompts.ts'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { Result } from '#ui/core/result.ts'
import { useCustomPromptsStore } from './customPromptsStore.ts'

const id = 'title' as BuiltInPromptId
/** Ends the storing of a text. */
let finish: () => void
/**
 * Stays open until `finish` is called; each call replaces the earlier `finish`.
 */
const storeText = () => new Promise<Result<undefined>>(resolve => finish = () => resolve(Result.ok(undefined)))
vi.mock('#ui/models/prompts/customPrompts.ts', () => ({
  fetchAllCustomPrompts: async () => Result.ok([{ id, allowCustomization: true, defaultPrompt: 'Default', customPrompt: 'Mine', hasCustomVersion: true }]),
  saveCustomPrompt: () => storeText(),
  resetCustomPrompt: () => storeText(),
}))
vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
vi.stubGlobal('window', new EventTarget())

it.each([
  ['save', 'New', ['New', 'Mine', 'Newer']],
  ['resetToDefault', 'Default', ['Default', 'Mine', 'Defaults']],
] as const)('keeps what the user undoes or types during "%s"', async (action, written, texts) => {
  // The three texts stand for no further edit, going back to the old text, and typing on. Only the
  // first may leave nothing unsaved.
  for (const text of texts) {
    setActivePinia(createPinia())
    const prompts = useCustomPromptsStore()
    await prompts.load()
    prompts.select(id)
    prompts.editedText = written
    const done = prompts[action]()
    prompts.editedText = text
    finish()
    await done
    expect([prompts.storedText, prompts.editedText, prompts.hasUnsavedChanges]).toEqual([written, text, text !== written])
    prompts.discard()
  }
})
