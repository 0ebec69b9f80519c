/*
 * Maps the id of each built-in prompt to the group it is listed under and the placeholders that
 * belong to it. It is plain data without logic. Because the record is typed by the id, a new id
 * does not compile until it has an entry here.
 */
import type { BuiltInPromptId } from '#ui/models/prompts/builtInPrompts.ts'

/**
 * The group is a closed set of names, so a misspelled one is a type error.
 */
interface BuiltInPromptLook {
  group: 'general' | 'context' | 'knowledge' | 'webData' | 'liveContext' | 'shield' | 'personas'
  /** What the program fills in. */
  placeholders: string[]
}

/** Where each of the program's own prompts stands in the list; names and descriptions are texts. */
export const BUILT_IN_PROMPT_LOOKS: Record<BuiltInPromptId, BuiltInPromptLook> = {
  titleGeneration: { group: 'general', placeholders: ['{INPUT}'] },
  iconFinder: { group: 'general', placeholders: ['{INPUT}', '{ICONS}'] },
  youtubeAttachments: { group: 'context', placeholders: ['{INPUT}'] },
  attachmentsImageAnalysis: { group: 'context', placeholders: ['{INPUT}'] },
  attachmentsDocumentAnalysis: { group: 'context', placeholders: ['{INPUT}'] },
  attachmentsPullMode: { group: 'context', placeholders: ['{METADATA}'] },
  knowledgeStackContext: { group: 'knowledge', placeholders: [] },
  knowledgeStackSynthesize: { group: 'knowledge', placeholders: [] },
  knowledgeStackStructured: { group: 'knowledge', placeholders: [] },
  rtdContext: { group: 'webData', placeholders: ['{VORN_REAL_TIME_DATA}', '{VORN_CITE_PROMPT_SUFFIX}'] },
  rtdSynthesize: { group: 'webData', placeholders: ['{DATE}'] },
  liveContextDefault: { group: 'liveContext', placeholders: [] },
  contextSummaryShield: { group: 'shield', placeholders: ['{INPUT}'] },
  contextShieldSummaryAttach: { group: 'shield', placeholders: ['{SUMMARY}'] },
  crewModeBackground: { group: 'personas', placeholders: ['{CURRENT_PERSONA}', '{CREW_PERSONAS}'] },
  userPersonaMemoryGeneration: { group: 'personas', placeholders: ['{MESSAGE_ROLE}', '{MESSAGE_TEXT}'] },
}
