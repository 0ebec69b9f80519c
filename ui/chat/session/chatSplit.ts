import type { ConversationTextChatSplitRow } from '#ui/data/schema/schema.ts'
import { generateId } from '#ui/core/generateId.ts'
import { mergeAttachments } from './mergeAttachments.ts'

/** How a split stands on screen; never stored. */
export interface SplitRenderingProps {
  /** The split has no row yet. */
  isTransient: boolean
  /** The split's share of the width in percent. */
  size: number
  isSyncOn?: boolean
  /** Put into the composer when it first shows. */
  initialPrompt?: string
  /** `initialPrompt` is a prompt of the library: the files that it names come with it. */
  isLibraryPrompt?: boolean
  /** The files that the split's preset has attached. */
  presetFileIds?: string[]
  initialSlashCommand?: string
}

export interface ChatSplit extends ConversationTextChatSplitRow { renderingProps: SplitRenderingProps }

export type SplitAttributes = Partial<Omit<ConversationTextChatSplitRow, 'id' | 'conversationId' | 'createdAt'>>

export function newChatSplit(conversationId: string, attributes: SplitAttributes & { id?: string }, renderingProps: Partial<SplitRenderingProps>): ChatSplit {
  return {
    id: generateId(),
    conversationId,
    modelInfo: null,
    systemPrompt: null,
    attachments: null,
    rtdInfo: null,
    toolsetsInfo: null,
    knowledgeStacksInfo: null,
    liveContextsInfo: null,
    personaInfo: null,
    crewInfo: null,
    userPersonaInfo: null,
    agentId: null,
    agentSessionId: null,
    agentSessionSource: null,
    workspacePath: null,
    agentSessionImportedAt: null,
    extras: null,
    createdAt: new Date().toISOString(),
    ...attributes,
    renderingProps: { isTransient: true, size: 100, ...renderingProps },
  }
}

/** What somebody has written and attached in a new conversation. What its preset brings belongs to the preset, and waits for no other conversation. */
export function ownDraft(text: string, { attachments, renderingProps: { initialPrompt, presetFileIds } }: Pick<ChatSplit, 'attachments' | 'renderingProps'>) {
  if (!presetFileIds)
    return { text, attachments }
  return {
    text: initialPrompt && text.startsWith(initialPrompt) ? text.slice(initialPrompt.length).trimStart() : text,
    attachments: attachments?.filter(({ id }) => !presetFileIds.includes(id)) ?? null,
  }
}

/** The next new conversation begins with one chat: it gets what was written and attached in all of them. */
export function joinDrafts(drafts: ReturnType<typeof ownDraft>[]) {
  return {
    text: [...new Set(drafts.map(({ text }) => text).filter(text => text.trim()))].join('\n\n'),
    attachments: mergeAttachments(...drafts.map(({ attachments }) => attachments)),
  }
}

/** What of a split goes into its row. The database sets the time of its making. */
export function rowOfSplit({ renderingProps, createdAt, ...row }: ChatSplit): Omit<ConversationTextChatSplitRow, 'createdAt'> {
  return row
}
