import type { QuickCommand, QuickCommandAction, QuickCommandContext } from './quickCommand.ts'

type Test = (context: QuickCommandContext) => boolean

const hasMessages: Test = context => context.hasMessages
const isIdle: Test = ({ isGenerating }) => !isGenerating
const isOutsideCrew: Test = ({ isCrewSession }) => !isCrewSession
const mayAddSplit: Test = context => context.mayAddSplit
const isAssistant: Test = ({ targetMessageType }) => targetMessageType === 'assistant'
const isUser: Test = ({ targetMessageType }) => targetMessageType === 'user'
const all = (...tests: Test[]): Test => context => tests.every(test => test(context))

function command(action: QuickCommandAction, id: string, label: string, description: string, icon: string, aliases: string[], shortcut: string, isVisible: Test, isEnabled: Test): QuickCommand {
  return { id, label, description, icon, group: 'MESSAGE', action, aliases, shortcut: `\\${shortcut}`, isVisible, isEnabled }
}

/** The commands that act on a message, in the order of the list. */
export const messageCommands: QuickCommand[] = [
  command('COPY', 'copy', 'Copy', 'Copy message to clipboard', 'tabler:copy', ['cp', 'clipboard'], 'cp', hasMessages, hasMessages),
  command('BOOKMARK', 'bookmark', 'Bookmark', 'Toggle bookmark on message', 'tabler:bookmark', ['b', 'bm', 'save'], 'b', hasMessages, hasMessages),
  command('REGENERATE', 'regenerate', 'Regenerate', 'Regenerate the assistant message', 'tabler:refresh', ['regen', 'r', 'retry'], 'r', isAssistant, all(isAssistant, isIdle)),
  command('CONTINUE', 'continue', 'Continue', 'Continue generating', 'tabler:player-track-next', ['cont', 'next'], 'cont', isAssistant, all(isAssistant, isIdle)),
  command('SHIELD', 'shield', 'Shield', 'Toggle context shield', 'tabler:shield', ['s', 'protect'], 's', isAssistant, isAssistant),
  command('COMPRESS', 'compress', 'Compress', 'Shield & summarize', 'tabler:file-zip', ['c', 'summarize'], 'c', isAssistant, all(isAssistant, isIdle)),
  command('RESEND', 'resend', 'Resend', 'Resend the user message', 'tabler:arrow-capsule', ['rs', 'send-again'], 'rs', all(isUser, isOutsideCrew), all(isUser, isIdle)),
  command('EDIT_USER', 'edit-user', 'Edit', 'Edit the user message', 'tabler:edit', ['e', 'modify'], 'e', isUser, all(isUser, isIdle)),
  command('FOLD_TOGGLE', 'fold-toggle', 'Fold', 'Toggle message folding', 'tabler:fold', ['fold', 'unfold', 'collapse', 'expand'], 'fold', hasMessages, hasMessages),
  command('HIDE', 'hide', 'Hide', 'Hide the message', 'tabler:eye-off', ['h', 'conceal'], 'h', all(hasMessages, ({ targetMessageIsHidden }) => !targetMessageIsHidden), hasMessages),
  command('ISOLATE_TOGGLE', 'isolate-toggle', 'Isolate', 'Toggle context isolation', 'tabler:focus', ['isolate', 'unisolate', 'i', 'ui', 'focus'], 'i', hasMessages, hasMessages),
  command('DELETE', 'delete', 'Delete', 'Delete the message', 'tabler:trash', ['d', 'del', 'remove'], 'd', hasMessages, all(hasMessages, isIdle)),
  command('DELETE_WITH_CHILDREN', 'delete-with-children', 'Delete Branch', 'Delete with descendants', 'tabler:trash-x', ['db', 'delete-all'], 'db', hasMessages, all(hasMessages, isIdle)),
  command('CLONE_TO_SPLIT', 'clone-to-split', 'Clone to New Split', 'Clone ancestors to new split', 'tabler:copy-plus', ['cs', 'clone-split'], 'cs', all(hasMessages, mayAddSplit), all(hasMessages, isIdle)),
  command('CLONE_TO_CONVERSATION', 'clone-to-conversation', 'Clone to New Conversation', 'Clone ancestors to new conversation', 'tabler:message-plus', ['cc', 'clone-chat'], 'cc', all(hasMessages, isOutsideCrew), all(hasMessages, isIdle)),
  command('USE_AS_PROMPT_IN_SPLIT', 'use-as-prompt-in-split', 'Use as Prompt in New Split', 'Use message as prompt in new split', 'tabler:column-insert-right', ['ups', 'prompt-split'], 'ups', all(isUser, mayAddSplit), all(isUser, isIdle)),
]
