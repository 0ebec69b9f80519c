export type MessageCommandAction
  = | 'COPY' | 'BOOKMARK' | 'REGENERATE' | 'CONTINUE' | 'SHIELD' | 'COMPRESS' | 'RESEND' | 'EDIT_USER' | 'FOLD_TOGGLE' | 'HIDE' | 'ISOLATE_TOGGLE'
    | 'DELETE' | 'DELETE_WITH_CHILDREN' | 'CLONE_TO_SPLIT' | 'CLONE_TO_CONVERSATION' | 'USE_AS_PROMPT_IN_SPLIT'
export type ChatCommandAction = 'NEW_SPLIT' | 'HIDE_SPLIT' | 'SEARCH_IN_CHAT' | 'NEW_CONVERSATION' | 'EXPORT_CONVERSATION'

/** What the user can do with a few letters in the composer. Splits subscribe to the actions. */
export type QuickCommandAction = MessageCommandAction | ChatCommandAction

/** The state of the split in which a command is run. */
export interface QuickCommandContext {
  chatSplitId: string
  hasMessages: boolean
  /** The role of the message that the command would act on. */
  targetMessageType?: 'assistant' | 'user'
  isGenerating: boolean
  isCrewSession: boolean
  mayAddSplit: boolean
  hasNeighbours: boolean
  /** The conversation is stored. */
  isSaved: boolean
  targetMessageIsHidden?: boolean
}

export type CommandTest = (context: QuickCommandContext) => boolean

export interface QuickCommand {
  id: string
  /** English, whatever language the list shows: a name that the user has learnt goes on working. */
  label: string
  description: string
  icon: string
  group: 'MESSAGE' | 'SPLIT' | 'CONVERSATION'
  action: QuickCommandAction
  aliases: string[]
  shortcut: string
  isVisible?: CommandTest
  isEnabled?: CommandTest
}

export const isVisibleIn = ({ isVisible }: QuickCommand, context?: QuickCommandContext): boolean => !context || !isVisible || isVisible(context)
export const isEnabledIn = ({ isEnabled }: QuickCommand, context: QuickCommandContext): boolean => !isEnabled || isEnabled(context)
