/*
 * Turns short rows into full commands that act on a split or a conversation, taking label and
 * description from the English texts by id. None of them has an `isEnabled` test, so they can run
 * wherever they are visible, and one without a visibility test, such as NEW_CONVERSATION, is
 * always offered.
 */
import type { ChatCommandAction, CommandTest, QuickCommand } from './quickCommand.ts'
import texts from '#locales/en-US/slashCommands.json'

function command(
  group: 'SPLIT' | 'CONVERSATION',
  action: ChatCommandAction,
  id: keyof typeof texts.commands,
  icon: string,
  aliases: string[],
  isVisible?: CommandTest,
): QuickCommand {
  // The first alias doubles as the shortcut, so the order of the aliases matters: ['ns', 'split']
  // gives `\ns`.
  return { id, ...texts.commands[id], icon, group, action, aliases, shortcut: `\\${aliases[0]}`, isVisible }
}

/** The commands for the chat itself, whatever its messages are. */
export const chatCommands: QuickCommand[] = [
  command('SPLIT', 'NEW_SPLIT', 'new-split', 'tabler:layout-columns', ['ns', 'split'], context => context.mayAddSplit),
  command('SPLIT', 'HIDE_SPLIT', 'hide-split', 'tabler:eye-off', ['hs'], context => context.hasNeighbours),
  command('SPLIT', 'SEARCH_IN_CHAT', 'search-in-chat', 'tabler:search', ['find', 'search'], context => context.hasMessages),
  command('CONVERSATION', 'NEW_CONVERSATION', 'new-conversation', 'tabler:message-circle', ['nc', 'new']),
  command('CONVERSATION', 'EXPORT_CONVERSATION', 'export-conversation', 'tabler:download', ['ex', 'download'], context => context.isSaved),
]
