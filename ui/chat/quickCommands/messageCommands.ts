/*
 * Builds the message commands out of small tests on the context, joined with `all`. Each command
 * gets two of them: the first decides whether it is listed, the second whether it may run right
 * now. While a reply is being written, DELETE therefore stays in the list but is refused. The
 * order of the array counts beyond display, since the registry searches in it and lets a later
 * command take over a name that an earlier one had.
 */
import type { MessageCommandAction, QuickCommand, CommandTest as Test } from './quickCommand.ts'
import texts from '#locales/en-US/slashCommands.json'

const hasMessages: Test = context => context.hasMessages
const isIdle: Test = ({ isGenerating }) => !isGenerating
const isOutsideCrew: Test = ({ isCrewSession }) => !isCrewSession
const mayAddSplit: Test = context => context.mayAddSplit
/**
 * Without a target message the role is undefined, so this test and `isUser` both fail in an empty
 * chat and need no `hasMessages` beside them.
 */
const isAssistant: Test = ({ targetMessageType }) => targetMessageType === 'assistant'
const isUser: Test = ({ targetMessageType }) => targetMessageType === 'user'
/**
 * Takes the tests now and the context later, and stops at the first test that fails. For a user
 * message during generation, `all(isUser, isIdle)` gives true, then false, hence false.
 */
const all = (...tests: Test[]): Test => context => tests.every(test => test(context))

/**
 * The shortcut is passed separately, as it need not be the first alias: ISOLATE_TOGGLE starts with
 * 'isolate' but shows `\i`. It should also stand among the aliases, because the registry looks up
 * only ids, aliases and labels; otherwise the typed shortcut could lead to another command that
 * begins with it.
 */
function command(
  action: MessageCommandAction,
  id: keyof typeof texts.commands,
  icon: string,
  aliases: string[],
  shortcut: string,
  isVisible: Test,
  isEnabled: Test,
): QuickCommand {
  // The type of `id` admits only keys of the English texts, so a command without a label and
  // description does not compile.
  return { id, ...texts.commands[id], icon, group: 'MESSAGE', action, aliases, shortcut: `\\${shortcut}`, isVisible, isEnabled }
}

/** The commands that act on a message, in the order of the list. */
export const messageCommands: QuickCommand[] = [
  command('COPY', 'copy', 'tabler:copy', ['cp', 'clipboard'], 'cp', hasMessages, hasMessages),
  command('BOOKMARK', 'bookmark', 'tabler:bookmark', ['b', 'bm', 'save'], 'b', hasMessages, hasMessages),
  command('REGENERATE', 'regenerate', 'tabler:refresh', ['regen', 'r', 'retry'], 'r', isAssistant, all(isAssistant, isIdle)),
  command('CONTINUE', 'continue', 'tabler:player-track-next', ['cont', 'next'], 'cont', isAssistant, all(isAssistant, isIdle)),
  command('SHIELD', 'shield', 'tabler:shield', ['s', 'protect'], 's', isAssistant, isAssistant),
  command('COMPRESS', 'compress', 'tabler:file-zip', ['c', 'summarize'], 'c', isAssistant, all(isAssistant, isIdle)),
  command('RESEND', 'resend', 'tabler:arrow-capsule', ['rs', 'send-again'], 'rs', all(isUser, isOutsideCrew), all(isUser, isIdle)),
  command('EDIT_USER', 'edit-user', 'tabler:edit', ['e', 'modify'], 'e', isUser, all(isUser, isIdle)),
  command('FOLD_TOGGLE', 'fold-toggle', 'tabler:fold', ['fold', 'unfold', 'collapse', 'expand'], 'fold', hasMessages, hasMessages),
  command('HIDE', 'hide', 'tabler:eye-off', ['h', 'conceal'], 'h', all(hasMessages, ({ targetMessageIsHidden }) => !targetMessageIsHidden), hasMessages),
  command('ISOLATE_TOGGLE', 'isolate-toggle', 'tabler:focus', ['isolate', 'unisolate', 'i', 'ui', 'focus'], 'i', hasMessages, hasMessages),
  command('DELETE', 'delete', 'tabler:trash', ['d', 'del', 'remove'], 'd', hasMessages, all(hasMessages, isIdle)),
  command('DELETE_WITH_CHILDREN', 'delete-with-children', 'tabler:trash-x', ['db', 'delete-all'], 'db', hasMessages, all(hasMessages, isIdle)),
  command('CLONE_TO_SPLIT', 'clone-to-split', 'tabler:copy-plus', ['cs', 'clone-split'], 'cs', all(hasMessages, mayAddSplit), all(hasMessages, isIdle)),
  command(
    'CLONE_TO_CONVERSATION',
    'clone-to-conversation',
    'tabler:message-plus',
    ['cc', 'clone-chat'],
    'cc',
    all(hasMessages, isOutsideCrew),
    all(hasMessages, isIdle),
  ),
  command(
    'USE_AS_PROMPT_IN_SPLIT',
    'use-as-prompt-in-split',
    'tabler:column-insert-right',
    ['ups', 'prompt-split'],
    'ups',
    all(isUser, mayAddSplit),
    all(isUser, isIdle),
  ),
]
