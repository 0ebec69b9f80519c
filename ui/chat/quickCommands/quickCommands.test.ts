import type { QuickCommandContext } from './quickCommand.ts'
import { expect, it, vi } from 'vitest'
import { quickCommandBus } from './quickCommandBus.ts'
import { quickCommandExecutor } from './quickCommandExecutor.ts'
import { quickCommandRegistry } from './quickCommandRegistry.ts'

const context: QuickCommandContext = { chatSplitId: 'a', hasMessages: true, targetMessageType: 'assistant', isGenerating: false, isCrewSession: false, mayAddSplit: true }

it.each([['regen', 'regenerate'], ['r', 'regenerate'], ['rs', 'resend'], ['co', 'copy'], ['branch', 'delete-with-children'], ['xyz', undefined]])('"%s" means %s', (text, id) => {
  expect(quickCommandRegistry.findCommand(text)?.id).toBe(id)
})

it('lists the best fit first, and everything for an empty query', () => {
  expect(quickCommandRegistry.search('summ')[0]?.id).toBe('compress')
  expect(quickCommandRegistry.search('clone').map(({ id }) => id)).toEqual(['clone-to-split', 'clone-to-conversation'])
  expect(quickCommandRegistry.search('').length).toBe(quickCommandRegistry.size)
  expect(quickCommandRegistry.search('', context).map(({ id }) => id)).not.toContain('resend')
})

it('runs a command in its own split, when the split is ready for it', async () => {
  const [own, other] = [vi.fn(), vi.fn()]
  const subscriptions = [quickCommandBus.subscribe('REGENERATE', own, 'a'), quickCommandBus.subscribe('*', other, 'b')]
  expect(await quickCommandExecutor.executeByText('\\r', context)).toMatchObject({ success: true })
  expect(await quickCommandExecutor.executeByText('r', { ...context, isGenerating: true })).toMatchObject({ error: 'Command is not enabled in current context' })
  expect(await quickCommandExecutor.executeByText('rs', { ...context, targetMessageType: 'user', isCrewSession: true })).toMatchObject({ error: 'Command is not available in current context' })
  expect(await quickCommandExecutor.executeByText('\\xyz', context)).toEqual({ success: false, error: 'Command not found: xyz' })
  expect(own).toHaveBeenCalledOnce()
  expect(other).not.toHaveBeenCalled()
  subscriptions.forEach(quickCommandBus.unsubscribe)
})
