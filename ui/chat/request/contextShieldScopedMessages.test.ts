/*
 * Checks that encrypted page text is dropped from results of a search the vendor ran, and kept in
 * those of other calls.
 */
import type { MessageNode } from '../tree/messageNode.ts'
import { expect, it } from 'vitest'
import { contextShieldScopedMessages } from './contextShieldScopedMessages.ts'

it('sends what a vendor\'s own search found without the pages in encrypted letters', async () => {
  // Both calls share one output, so only `providerExecuted` can make their results differ.
  const search = (toolCallId: string, providerExecuted?: boolean) => ({ type: 'tool-call', toolCallId, toolName: 'web_search', input: {}, output: [{ url: 'https://town.example', encryptedContent: 'Eo8' }], providerExecuted })
  const reply = { id: 'reply', role: 'assistant', content: [search('theirs', true), search('ours')] } as unknown as MessageNode
  // With no asked model given, the reply keeps its own call ids, by which the results are found
  // below.
  const { messages } = await contextShieldScopedMessages({ lineageMessageNodes: [reply] })
  const outputOf = (id: string) => messages.flatMap(({ content }) => content as { type: string, toolCallId: string, output: unknown }[]).find(({ type, toolCallId }) => type === 'tool-result' && toolCallId === id)!.output
  expect(outputOf('theirs')).toEqual({ type: 'json', value: [{ url: 'https://town.example' }] })
  expect(outputOf('ours')).toEqual({ type: 'json', value: [{ url: 'https://town.example', encryptedContent: 'Eo8' }] })
})
