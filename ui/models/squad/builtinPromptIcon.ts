/**
 * Gives each built-in prompt its icon by the prompt's id, with a general message icon for ids that
 * are not listed.
 */
const icons: Record<string, string> = {
  titleGeneration: 'tabler:heading',
  rtdSynthesize: 'tabler:refresh-dot',
  rtdContext: 'tabler:world-search',
  knowledgeStackStructured: 'tabler:database-search',
  contextSummaryShield: 'tabler:shield-check',
  contextShieldSummaryAttach: 'tabler:shield-plus',
  knowledgeStackContext: 'tabler:stack-2',
  youtubeAttachments: 'tabler:brand-youtube',
  defaultAttachmentPrompt: 'tabler:paperclip',
  attachmentsImageAnalysis: 'tabler:photo-scan',
  attachmentsDocumentAnalysis: 'tabler:file-search',
  attachmentsPullMode: 'tabler:arrow-up-from-arc',
  knowledgeStackSynthesize: 'tabler:database',
  liveContextDefault: 'IconLiveContext',
  crewModeBackground: 'tabler:users-group',
  userPersonaMemoryGeneration: 'tabler:brain',
  iconFinder: 'tabler:photo-circle',
}

/**
 * Asks for own keys only: an id such as "toString" would otherwise find the method that every
 * object inherits instead of the fallback icon.
 */
export const builtinPromptIcon = (promptId: string): string => Object.hasOwn(icons, promptId) ? icons[promptId]! : 'tabler:message-2'
