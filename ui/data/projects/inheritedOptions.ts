import type { ConversationTextChatSplitRow, ConversationTextProjectRow } from '../schema/schema.ts'
import type { DynamicAttachmentSelection, KnowledgeStacksInfo, SystemPrompt } from '../schema/selections.ts'
import { mergeDynamicSelections } from './dynamicSelection.ts'

export type InheritedOptions = ReturnType<typeof inheritOptions>

/** What a project chooses for new conversations, beside model, prompt and files. */
export type ProjectChoices = Pick<ConversationTextChatSplitRow, 'rtdInfo' | 'toolsetsInfo' | 'knowledgeStacksInfo' | 'liveContextsInfo'>

declare module '#ui/core/room.ts' {
  interface Answers {
    /** What changes in a chat when it comes from one project into another: all that it had from the former one. What its user has chosen stays. */
    changedChoices: (chosen: Partial<ProjectChoices>, before: InheritedOptions, now: InheritedOptions) => Promise<Partial<ProjectChoices>>
  }
}

const isPresent = <T>(value: T | null | undefined): value is T => value !== null && value !== undefined

/** Each project's prompt stands before, after or in place of those above it. */
function joinSystemPrompts(prompts: SystemPrompt[]): SystemPrompt | null {
  let texts: string[] = []
  for (const { text, mode } of prompts.filter(({ text }) => text !== ''))
    texts = mode === 'append' ? [...texts, text] : mode === 'replace' ? [text] : [text, ...texts]
  const joined = texts.map(text => text.trim()).filter(Boolean).join('\n\n')
  return joined ? { text: joined } : null
}

type PromptBeforePersona = NonNullable<ConversationTextChatSplitRow['extras']>['promptBeforePersona']

/** A chat's system prompt without the text that a persona has joined to it. What the user has written beside that stays. */
export function ownSystemPrompt(text: string, before: PromptBeforePersona): string {
  const [start, end] = before ? text.split(before.joined) : []
  return before && end !== undefined ? [start!.trim(), end.trim()].filter(Boolean).join('\n\n') || before.text : text
}

/** Whether a chat has its project's prompt as it is. Such a chat follows when it moves to another project; what its user has written stays. */
export function isInherited({ systemPrompt, extras }: Pick<ConversationTextChatSplitRow, 'systemPrompt' | 'extras'>, inherited: SystemPrompt | null): boolean {
  return ownSystemPrompt(systemPrompt?.text ?? '', extras?.promptBeforePersona) === (inherited?.text ?? '')
}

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
