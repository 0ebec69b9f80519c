/*
 * Runs the check for model providers against a test workspace database that is opened anew for
 * each test. The table of cases covers the kinds of provider, and the last test covers earlier
 * conversations and an unreadable table.
 */
import type { ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import { sql } from 'drizzle-orm'
import { beforeEach, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { Result } from '#ui/core/result.ts'
import { createNewConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { addLanguageModelProviders } from '../records/languageModelProviders.ts'
import { hasAnyModelProvider } from './hasAnyModelProvider.ts'

beforeEach(openTestWorkspaceDb)

const models: ProviderModelEntry[] = [{ id: 'm', label: 'M', purpose: { text: true } }]

// Without models a service counts but an engine does not, hence `true` and `false` for the same
// empty list.
it.each([
  ['nothing', undefined, [], false],
  ['a service with a key', 'openai', [], true],
  ['an engine whose first model is still on its way', 'vornLocal', [], false],
  ['an engine with a model', 'vornLocal', models, true],
])('with %s', async (_, providerId, models, expected) => {
  if (providerId)
    await Result.orThrow(addLanguageModelProviders([{ name: 'P', providerId, models }]))
  expect(await hasAnyModelProvider()).toBe(expected)
})

it('takes nobody for a newcomer who has talked already, or whose providers cannot be read', async () => {
  await Result.orThrow(addLanguageModelProviders([{ name: 'P', providerId: 'llamacpp' }]))
  // The engine alone has no model and would give `false`; the conversation turns the answer to
  // `true`.
  await Result.orThrow(createNewConversationText({ title: 'Old' }))
  expect(await hasAnyModelProvider()).toBe(true)
  // Without its table the read fails, and the answer follows `whenUnreadable`: `false` by default,
  // `true` on request.
  await getWorkspaceDb().run(sql`DROP TABLE languageModelsProviders`)
  expect([await hasAnyModelProvider(), await hasAnyModelProvider({ whenUnreadable: true })]).toEqual([false, true])
})
