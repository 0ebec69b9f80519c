/** Where a preset's system prompt goes. */
export const PROMPT_MODES = [
  { label: 'prepend', value: 'prepend', icon: 'tabler:code-variable-plus', iconClass: '-rotate-90' },
  { label: 'replace', value: 'replace', icon: 'tabler:replace' },
  { label: 'append', value: 'append', icon: 'tabler:code-variable-plus', iconClass: 'rotate-90' },
]

/**
 * The entries carry an id alone, without the label or icon that the prompt modes have, so whoever
 * shows them has to find a text by id. Without "as const" the ids are typed as plain strings: the
 * compiler won't catch a misspelt width, as it would a wrong value compared with SYNC_ENTITIES.
 */
export const SPLIT_CHAT_WIDTHS = [{ id: 'slim' }, { id: 'balanced' }, { id: 'roomy' }, { id: 'spacious' }, { id: 'full' }]

/** What a split preset can keep the same in several splits. */
export const SYNC_ENTITIES = {
  ATTACHMENTS: { label: 'splitPreset.syncEntities.attachments', value: 'selectableAttachments' },
  TOOLSETS: { label: 'splitPreset.syncEntities.toolsets', value: 'toolsetsInfo' },
  RTD_INFO: { label: 'splitPreset.syncEntities.rtdInfo', value: 'rtdInfo' },
  LIVE_CONTEXT_INFO: { label: 'splitPreset.syncEntities.liveContextInfo', value: 'liveContextsInfo' },
  SYSTEM_PROMPT: { label: 'splitPreset.syncEntities.systemPrompt', value: 'systemPrompt' },
  USER_PROMPT: { label: 'splitPreset.syncEntities.userPrompt', value: 'userPrompt' },
} as const
