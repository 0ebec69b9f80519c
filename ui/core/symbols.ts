import type { EventBusKey } from '@vueuse/core'
import type { SendModifier } from './typing/sendModifiers.ts'

/** What splits that are kept in sync tell each other. A split ignores what it sent itself. */
export interface SyncMessage { originId: string }
/** `originatorOnly`: the change concerns the sending split alone. */
export interface ScopedSyncMessage extends SyncMessage { originatorOnly: boolean }

export interface SyncPromptMessage extends SyncMessage {
  prompt: string
  shouldSubmit: boolean
  targetSplitIds?: string[]
  selectableAttachments?: unknown[]
  asAssistant?: boolean
}

export interface MessageSwitchMessage extends ScopedSyncMessage { messageId: string, isEnabled: boolean }

const bus = <T = void>(name: string) => Symbol(name) as EventBusKey<T>

/** Keys under which screens provide services to what they contain, and on which parts of the program meet. */
export const SYMBOLS = {
  /** Typed where the services are made: `ui/chat`. */
  TEXT_CHAT_SPLIT: {
    RESEND_MESSAGE: Symbol('RESEND_MESSAGE'),
    CONTINUE_GENERATION: Symbol('CONTINUE_GENERATION'),
    UPDATE_MESSAGE_ATTACHMENTS: Symbol('UPDATE_MESSAGE_ATTACHMENTS_INFO'),
    STREAM_ONE_OFF_MESSAGE: Symbol('STREAM_ONE_OFF_MESSAGE'),
    UPDATE_MESSAGE_NODE: Symbol('UPDATE_MESSAGE_NODE'),
    APPLY_SYSTEM_PROMPT_INFO: Symbol('APPLY_SYSTEM_PROMPT_INFO'),
    TAKE_SNAPSHOT_OF_ASSISTANT_MESSAGE_ARGS: Symbol('TAKE_SNAPSHOT_OF_ASSISTANT_MESSAGE_ARGS'),
    BACKFILL_AND_SEND_MESSAGE_TO_ASSISTANT: Symbol('BACKFILL_AND_SEND_MESSAGE_TO_ASSISTANT'),
    SAVE_USER_MESSAGE_AS_BRANCH: Symbol('SAVE_USER_MESSAGE_AS_BRANCH'),
    SAVE_ASSISTANT_MESSAGE_AS_BRANCH: Symbol('SAVE_ASSISTANT_MESSAGE_AS_BRANCH'),
  },
  BUS_MESSAGES: {
    SYNC_ATTACHMENTS: bus<SyncMessage & { attachments: { id: string, isSelected: true }[], firstSync: boolean }>('SYNC_ATTACHMENTS'),
    SYNC_PERSONA: bus<SyncMessage & { personaId: string | null, personaInfo?: unknown }>('SYNC_PERSONA'),
    SYNC_USER_PERSONA: bus<SyncMessage & { userPersonaInfo: unknown }>('SYNC_USER_PERSONA'),
    SYNC_PROMPT: bus<SyncPromptMessage>('SYNC_PROMPT'),
    SYNC_SEND_TO_ENTER: bus<ScopedSyncMessage & { isEnabled: boolean, modifier: SendModifier }>('SYNC_SEND_TO_ENTER'),
    SYNC_CONTEXT_SHIELD: bus<MessageSwitchMessage>('SYNC_CONTEXT_SHIELD'),
    SYNC_MESSAGE_FOLD: bus<MessageSwitchMessage>('SYNC_MESSAGE_FOLD'),
    DETACH_ATTACHMENTS: bus<SyncMessage & { idsToDetach: string[] }>('DETACH_ATTACHMENTS'),
    SYNC_RTD: bus<SyncMessage & { rtdInfo: unknown }>('SYNC_RTD'),
    /** The steps that were just loaded, not the whole queue. */
    SYNC_TURNSTILE: bus<SyncMessage & { entries: unknown[], fallbackModelInfoDefault?: unknown, userInputVariables?: Record<string, string> }>(
      'SYNC_TURNSTILE',
    ),
    SYNC_MODEL_PARAMETERS: bus<SyncMessage & { args: Record<string, unknown> }>('SYNC_MODEL_PARAMETERS'),
    SYNC_TOOLSETS: bus<SyncMessage & { toolsetsInfo: unknown }>('SYNC_TOOLSETS'),
    SYNC_LIVE_CONTEXTS: bus<SyncMessage & { liveContextsInfo: unknown }>('SYNC_LIVE_CONTEXTS'),
    SYNC_KNOWLEDGE_STACKS: bus<SyncMessage & { knowledgeStacksInfo: unknown }>('SYNC_KNOWLEDGE_STACKS'),
    APPLY_SYSTEM_PROMPT_BUS: bus<SyncMessage & { prompt: string }>('APPLY_SYSTEM_PROMPT_BUS'),
    FORCE_STOP_STREAMING: bus<{ splitIds?: string[] }>('FORCE_STOP_STREAMING'),
    CONVERSATION_ADDED: bus<{ conversationId: string, projectId: string }>('CONVERSATION_ADDED'),
    CONVERSATION_UPDATED: bus<{ conversationId: string, projectId: string | null, archivedAt: string | null, lastActivityAt: string | null }>(
      'CONVERSATION_UPDATED',
    ),
    /** Without a conversation the projects themselves have changed, and any may inherit something else. */
    CONVERSATION_PROJECT_UPDATED: bus<{ conversationId?: string, projectId?: string | null }>('CONVERSATION_PROJECT_UPDATED'),
    SYNC_ENCRYPTION_STATUS: bus('SYNC_ENCRYPTION_STATUS'),
  },
}
