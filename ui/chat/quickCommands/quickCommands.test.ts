/*
 * Follows typed text on its way to a command: the registry's lookup and ranking, the selection in
 * the composer, the executor's answers and the delivery to the right split. The bus and the
 * language are shared by the whole module, so the tests that subscribe or switch language put
 * things back at the end.
 */
import type { QuickCommandContext } from './quickCommand.ts'
import { expect, it, onTestFinished, vi } from 'vitest'
import { nextTick } from 'vue'
import german from '#locales/full/de_DE.json'
import { startChatWorld } from '#test/chatWorld.ts'
import { i18n } from '#ui/core/i18n/i18n.ts'
import { useSplitPrompt } from '../session/splitState.ts'
import { quickCommandBus } from './quickCommandBus.ts'
import { quickCommandExecutor } from './quickCommandExecutor.ts'
import { quickCommandRegistry } from './quickCommandRegistry.ts'
import { useQuickCommandState } from './useQuickCommandState.ts'

/**
 * An idle, saved chat outside a crew whose latest message is a reply. Tests spread it and change
 * only the fields they are about.
 */
const context: QuickCommandContext = { chatSplitId: 'a', hasMessages: true, targetMessageType: 'assistant', isGenerating: false, isCrewSession: false, mayAddSplit: true, hasNeighbours: false, isSaved: true }

// 'r' is an alias in full and wins over longer names such as 'rs'. 'co' is no full name, so the
// first registered name that begins with it decides. 'branch' occurs in no id or alias and is
// found by the label.
it.each([['regen', 'regenerate'], ['r', 'regenerate'], ['rs', 'resend'], ['co', 'copy'], ['branch', 'delete-with-children'], ['xyz', undefined]])('"%s" means %s', (text, id) => {
  expect(quickCommandRegistry.findCommand(text)?.id).toBe(id)
})

it('lists the best fit first, and everything for an empty query', () => {
  // 'summ' begins the alias 'summarize', which is worth 70 points.
  expect(quickCommandRegistry.search('summ')[0]?.id).toBe('compress')
  expect(quickCommandRegistry.search('clone').map(({ id }) => id)).toEqual(['clone-to-split', 'clone-to-conversation'])
  // Every label begins with an empty query, so each command scores above 0 and none is filtered
  // out.
  expect(quickCommandRegistry.search('').length).toBe(quickCommandRegistry.size)
  // With a context, commands that are not visible drop out first; the target here is a reply, and
  // 'resend' needs a user message.
  expect(quickCommandRegistry.search('', context).map(({ id }) => id)).not.toContain('resend')
})

it('lists what acts on the reply, on the prompt and on the chat one after the other, and chooses the best fit among all', async () => {
  const world = await startChatWorld()
  onTestFinished(() => world.stop())
  const { commands, selectedIndex } = useQuickCommandState('a', () => context)
  const type = async (text: string) => {
    useSplitPrompt('a').value = text
    // Gives Vue's pending watchers a turn before the test looks at the result.
    await nextTick()
  }
  await type('\\')
  expect([...new Set(commands.value.map(({ section }) => section))]).toEqual(['assistant', 'user', 'chat'])
  expect(selectedIndex.value).toBe(0)
  // "\e" chooses "edit", though "expand", which folds messages, stands above it.
  await type('\\e')
  // 'e' is an alias of this command and scores 90, while 'expand' only begins with it and scores
  // 70.
  expect(commands.value[selectedIndex.value]?.id).toBe('edit-user')

  i18n.global.setLocaleMessage('de-DE', german as never)
  i18n.global.locale.value = 'de-DE' as never
  onTestFinished(() => void (i18n.global.locale.value = 'en-US'))
  // The first text begins the German label. The others are English names, which go on working in
  // any language, the last one behind a full-width backslash.
  for (const typed of ['\\erneut', '\\resend', '\\rs', '＼rs']) {
    await type(typed)
    expect(commands.value[selectedIndex.value]).toMatchObject({ id: 'resend', label: 'Erneut senden' })
  }
})

it.each([
  ['while a reply is written', '\\d', { isGenerating: true }],
  ['in a crew', '\\rs', { isCrewSession: true, mayAddSplit: false }],
])('runs no other command in place of one that is not possible %s, and leaves Enter to nobody else', async (_, text, changes) => {
  const world = await startChatWorld()
  onTestFinished(() => world.stop())
  // In the first case 'delete' is visible but not enabled; in the second, 'resend' is not even
  // visible.
  const { isQuickCommandSelectorOpen, selectHighlighted } = useQuickCommandState('a', () => ({ ...context, ...changes }))
  useSplitPrompt('a').value = text
  await nextTick()
  await selectHighlighted()
  // The typed text is still there and the selector still open, so Enter has neither run a
  // neighbouring command nor sent the text.
  expect([useSplitPrompt('a').value, isQuickCommandSelectorOpen.value]).toEqual([text, true])
})

it('runs a command in its own split, when the split is ready for it', async () => {
  const [own, other] = [vi.fn(), vi.fn()]
  // The second subscriber takes any action, but only from split 'b', so an event from 'a' passes
  // it by.
  const subscriptions = [quickCommandBus.subscribe('REGENERATE', own, 'a'), quickCommandBus.subscribe('*', other, 'b')]
  expect(await quickCommandExecutor.executeByText('\\r', context)).toMatchObject({ success: true })
  expect(await quickCommandExecutor.executeByText('r', { ...context, isGenerating: true })).toMatchObject({ error: 'Command is not enabled in current context' })
  // A user message in an idle split satisfies `isEnabled`, so it is the crew that stops 'resend',
  // through the visibility test.
  expect(await quickCommandExecutor.executeByText('rs', { ...context, targetMessageType: 'user', isCrewSession: true })).toMatchObject({ error: 'Command is not available in current context' })
  expect(await quickCommandExecutor.executeByText('\\xyz', context)).toEqual({ success: false, error: 'Command not found: xyz' })
  // Of the four attempts only the first got as far as the bus.
  expect(own).toHaveBeenCalledOnce()
  expect(other).not.toHaveBeenCalled()
  // `unsubscribe` is an arrow function held in a field, so it keeps its `this` when passed on
  // bare.
  subscriptions.forEach(quickCommandBus.unsubscribe)
})
