/*
 * Checks rankCommands with one fixed list of commands, from which each row expects certain ids in
 * a certain order. A row thus tests filtering, scoring and the order of sections at once, and a
 * new command in the list may change the result of several rows.
 */
import type { CommandContext, CommandPaletteCommand } from '#ui/core/page/commands.ts'
import { expect, it } from 'vitest'
import { rankCommands } from './rankCommands.ts'

/**
 * The id is also the label, so the expected ids can be read as what the user would see.
 */
function command(id: string, fields: Partial<CommandPaletteCommand> = {}): CommandPaletteCommand {
  return { id, label: id, description: '', icon: '', section: 'navigation', keywords: [], ...fields }
}

/**
 * mayAddSplit is false, which keeps "Hidden" out of each result.
 */
const context: CommandContext = { isConversationRoute: true, hasSidebar: true, hasBlockingOverlay: false, isVaporMode: false, mayAddSplit: false, isTransientConversation: false }
/**
 * The order counts for the messages: "Zoo" stays before "Older" although the alphabet says
 * otherwise, and "More" comes after both by isLast.
 */
const commands = [
  command('New Conversation', { section: 'create', keywords: ['chat', 'start'], shortcutId: 'new' }),
  command('Café list', { description: 'Where one sits' }),
  command('Open Toolbox', { keywords: ['tools'] }),
  command('Tools', { keywords: ['mcp'] }),
  command('Theme', { section: 'settings', requiresQuery: true }),
  command('Hidden', { isVisible: ({ mayAddSplit }) => mayAddSplit }),
  command('More', { section: 'messages', requiresQuery: true, foundFor: 'zebra stripes', isLast: true }),
  command('Zoo', { section: 'messages', requiresQuery: true, foundFor: 'zebra stripes' }),
  command('Older', { section: 'messages', requiresQuery: true, foundFor: 'zebra stripes' }),
  command('Pattern', { section: 'create', requiresQuery: true, otherWords: ['Zebra stripes'] }),
]

it.each<[query: string, ids: string[], recentIds?: string[]]>([
  ['', ['New Conversation', 'Café list', 'Open Toolbox', 'Tools']],
  ['', ['New Conversation', 'Tools', 'Café list', 'Open Toolbox'], ['gone', 'Tools']],
  ['tools', ['Tools', 'Open Toolbox']],
  // A command that ran lately stands above one whose name equals the query.
  ['tools', ['Open Toolbox', 'Tools'], ['Open Toolbox']],
  ['CAFE  list', ['Café list']],
  ['chat start', ['New Conversation']],
  ['chat start never', []],
  ['ctrl+n', ['New Conversation']],
  ['theme', ['Theme']],
  // The search found these messages by texts that their labels do not show, the newest first.
  ['zebra stripes', ['Zoo', 'Older', 'More', 'Pattern']],
  ['zebra stripes in black', ['Pattern']],
])('%s finds %j', (query, ids, recentIds) => {
  // For "tools", the label "Tools" scores 140 and the keyword of "Open Toolbox" 124. As the latest
  // command, the second gains 20 and wins with 144.
  const results = rankCommands({ commands, context, query, recentIds, shortcutLabelOf: id => id === 'new' ? 'Ctrl+N' : undefined })
  expect(results.map(result => result.command.id)).toEqual(ids)
})
