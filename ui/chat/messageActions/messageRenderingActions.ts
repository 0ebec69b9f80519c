/** What the user can do to one message, from its menus and buttons. */
export type MessageRenderingAction
  = 'FOLD_UP'
    | 'UNFOLD'
    | 'APPLY_CONTEXT_SHIELD'
    | 'REMOVE_CONTEXT_SHIELD'
    | 'CLEAR_CONTEXT_SHIELD_SUMMARY'
    | 'EDIT_CONTEXT_SHIELD_SUMMARY'
    | 'SET_CONTEXT_SHIELD_SUMMARY'
    | 'HIDE'
    | 'UNHIDE'
    | 'ISOLATE_CONTEXT'
    | 'UNISOLATE_CONTEXT'
    | 'ISOLATE_CONTEXT_AND_HIDE'
    | 'BOOKMARK'
    | 'REMOVE_BOOKMARK'
    | 'DELETE_CURRENT_MESSAGE'
    | 'DELETE_CURRENT_MESSAGE_AND_DESCENDANTS'
    | 'CLONE_ANCESTORS_TO_NEW_SPLIT'
    | 'CLONE_ANCESTORS_TO_NEW_CONVERSATION'

/** A message, or what names one; `contextSummary` comes with an edited summary, `isForAllSyncedSplits` with Alt held. */
export interface MessageActionTarget { id: string, contextSummary?: string, isForAllSyncedSplits?: boolean }

/** What the user can do to several chosen messages at once. */
export type MiniMapAction
  = 'DELETE_MESSAGES'
    | 'BOOKMARK_MESSAGES'
    | 'REMOVE_BOOKMARKED_MESSAGES'
    | 'ISOLATE_CONTEXT'
    | 'HIDE_MESSAGES'
    | 'REMOVE_CONTEXT_ISOLATION'
    | 'CLONE_INTO_SPLIT'
    | 'EXPORT_MESSAGES_AS_JSON'
    | 'EXPORT_MESSAGES_AS_MARKDOWN'
    | 'COPY_MESSAGES_AS_JSON'
    | 'COPY_MESSAGES_AS_MARKDOWN'
