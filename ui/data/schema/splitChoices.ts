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
