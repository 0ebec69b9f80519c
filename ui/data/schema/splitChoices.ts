/** What the rooms let the user choose for one split. Each has a column in the split's row; a new one goes along into presets and files by itself. */
export const SPLIT_CHOICES = ['attachments', 'rtdInfo', 'toolsetsInfo', 'knowledgeStacksInfo', 'liveContextsInfo', 'personaInfo', 'userPersonaInfo', 'crewInfo'] as const
