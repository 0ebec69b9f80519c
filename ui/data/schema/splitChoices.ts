import type { ChatSplitExtras } from './chatSplitExtras.ts'

/** What the user can choose for one split. Each choice has a column in the split's row, and presets and files include it by themselves. */
export const SPLIT_CHOICES = [
  'attachments',
  'rtdInfo',
  'toolsetsInfo',
  'knowledgeStacksInfo',
  'liveContextsInfo',
  'personaInfo',
  'userPersonaInfo',
  'crewInfo',
] as const

/** The other extras of a split record what has happened in it. */
const CHOSEN_EXTRAS = ['promptBeforePersona', 'attachmentsStudioDynamicSelection', 'attachmentsStudioDynamicSelectionOverridesProject'] as const

/** The extras that belong to what was chosen for a split, if it has any. */
export function chosenExtras(extras: ChatSplitExtras | null | undefined): ChatSplitExtras | undefined {
  const chosen = CHOSEN_EXTRAS.flatMap(key => extras?.[key] ? [[key, extras[key]]] : [])
  return chosen.length > 0 ? Object.fromEntries(chosen) : undefined
}
