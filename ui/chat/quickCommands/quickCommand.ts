/** What the user can do with a few letters in the composer. Splits subscribe to the actions. */
export type QuickCommandAction
  = | 'COPY' | 'BOOKMARK' | 'REGENERATE' | 'CONTINUE' | 'SHIELD' | 'COMPRESS' | 'RESEND' | 'EDIT_USER' | 'FOLD_TOGGLE' | 'HIDE' | 'ISOLATE_TOGGLE'
    | 'DELETE' | 'DELETE_WITH_CHILDREN' | 'CLONE_TO_SPLIT' | 'CLONE_TO_CONVERSATION' | 'USE_AS_PROMPT_IN_SPLIT'

/** The state of the split in which a command is run. */
export interface QuickCommandContext {
  chatSplitId: string
  hasMessages: boolean
  /** The role of the message that the command would act on. */
  targetMessageType?: 'assistant' | 'user'
  isGenerating: boolean
  isCrewSession: boolean
  mayAddSplit: boolean
  targetMessageIsHidden?: boolean
}

type Test = (context: QuickCommandContext) => boolean

export interface QuickCommand {
  id: string
  label: string
  description: string
  icon: string
  group: string
  action: QuickCommandAction
  aliases: string[]
  shortcut: string
  isVisible?: Test
  isEnabled?: Test
}

export const isVisibleIn = ({ isVisible }: QuickCommand, context?: QuickCommandContext): boolean => !context || !isVisible || isVisible(context)
export const isEnabledIn = ({ isEnabled }: QuickCommand, context: QuickCommandContext): boolean => !isEnabled || isEnabled(context)
