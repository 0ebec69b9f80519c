/*
 * Checks against a test database that values are merged for each prompt, kept apart between
 * prompts, and stored without those from the clipboard.
 */
import { expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { saveNewPromptsLibraryPrompt } from '#ui/data/prompts/prompts.ts'
import { fetchPromptVariableValues } from '#ui/data/prompts/promptVariableValues.ts'
import { extractPromptVariables } from '../steps/promptVariables.ts'
import { rememberValues } from './rememberedValues.ts'

it('keeps each value with the prompt that it was typed for', async () => {
  await openTestWorkspaceDb()
  await saveNewPromptsLibraryPrompt([{ id: 'p', title: '', text: '' }, { id: 'q', title: '', text: '' }])
  rememberValues('p', { name: 'An' }, [])
  // `Ann` replaces the `An` that still waits, and the second value is dropped because its variable
  // has the clipboard type.
  rememberValues('p', { name: 'Ann', clipboard: 'secret' }, extractPromptVariables('{{name}} {{clipboard}}'))
  rememberValues('q', { other: 'x' }, [])
  const valuesOf = async (id: string) => (await fetchPromptVariableValues(id)).unwrap()
  // Storing waits for a timer, hence the polling. `p` was remembered first and is written first,
  // so once `q` is there, `p` can be read at once.
  await vi.waitFor(async () => expect(await valuesOf('q')).toEqual({ other: 'x' }), { timeout: 3000 })
  expect(await valuesOf('p')).toEqual({ name: 'Ann' })
})
