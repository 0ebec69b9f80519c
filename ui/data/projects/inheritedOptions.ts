import type { ConversationTextProjectRow } from '../schema/schema.ts'
import type { DynamicAttachmentSelection, KnowledgeStacksInfo, SystemPrompt } from '../schema/selections.ts'
import { mergeDynamicSelections } from './dynamicSelection.ts'

const isPresent = <T>(value: T | null | undefined): value is T => value !== null && value !== undefined

/** Each project's prompt stands before, after or in place of those above it. */
function joinSystemPrompts(prompts: SystemPrompt[]): SystemPrompt | null {
  let texts: string[] = []
  for (const { text, mode } of prompts.filter(({ text }) => text !== ''))
    texts = mode === 'append' ? [...texts, text] : mode === 'replace' ? [text] : [text, ...texts]
  const joined = texts.map(text => text.trim()).filter(Boolean).join('\n\n')
  return joined ? { text: joined } : null
}

/** Whether a chat has its project's prompt as it is. Such a chat follows when it moves to another project; what its user has written stays. */
export const isInherited = (own: SystemPrompt | null, inherited: SystemPrompt | null): boolean => own?.text === inherited?.text

/** What the projects from the root down to a conversation's own hand to it. */
export function inheritOptions(lineage: ConversationTextProjectRow[]) {
  return {
    inheritedSystemPrompt: joinSystemPrompts(lineage.map(({ systemPrompt }) => systemPrompt).filter(isPresent)),
    inheritedModelInfo: lineage.findLast(({ modelInfo }) => modelInfo)?.modelInfo ?? undefined,
    inheritedProjectAttachments: lineage.flatMap(({ attachments }) => attachments ?? []),
    inheritedProjectDynamicSelection: mergeDynamicSelections({
      additiveSelections: lineage.map(({ extras }) => extras?.attachmentsStudioDynamicSelection as DynamicAttachmentSelection | undefined),
    }),
    inheritedToolsetsInfo: lineage.map(({ toolsetsInfo }) => toolsetsInfo).filter(isPresent),
    inheritedKnowledgeStacksInfo: lineage.map(({ extras }) => extras?.knowledgeStacksInfo as KnowledgeStacksInfo | undefined).filter(isPresent),
    inheritedLiveContextsInfo: lineage.map(({ liveContextsInfo }) => liveContextsInfo).filter(isPresent),
    currentProject: lineage.at(-1),
  }
}
