/** Keys of the rows in the `settings` table. Their texts are stored with users' data and never change. */
export const SETTINGS_KEYS = {
  ACTION_BAR_ADD_ONS: {
    VISIBLE: 'actionBarAddOns.visibleAddOns',
    HIDDEN: 'actionBarAddOns.hiddenAddOns',
    HIDDEN_WELL_VISIBLE: 'actionBarAddOns.hiddenWellVisible',
  },
  RENDERING_MODULES: 'message.renderingModules',
  SPLITS_COMPACT_MODE: 'splits.compactMode',
  SPLIT_WIDTH_TYPE: 'splits.widthType',
  DATA_BACKUP_DETAILS: 'data.backupDetails',
  ENABLE_RTL: 'general.enableRtl',
  ENABLE_MINI_MAP: 'general.enableMiniMap',
  ENABLE_BRANCH_BREADCRUMBS: 'general.enableBranchBreadcrumbs',
  ENABLE_SPELLCHECK: 'general.enableSpellcheck',
  ENABLE_AUTO_UPDATES: 'general.enableAutoUpdates',
  UPDATE_TRACK: 'general.updateTrack',
  DISABLE_WEB_SECURITY: 'general.disableWebSecurity',
  LOCALE: 'general.locale',
  QUICK_COMMAND_TRIGGER_SYMBOL: 'composer.quickCommandTriggerSymbol',
  DEFAULT_MODEL: 'defaultModel',
  /** The model that new conversations have had last, chosen or not. */
  LAST_DEFAULT_MODEL: 'modelSelector.lastDefaultModel',
  PINNED_MODELS: 'modelSelector.pinnedModels',
  MODEL_SELECTOR_HIDDEN_PROVIDER_IDS: 'modelSelector.hiddenProviderIds',
  MEDIA_STUDIO_LAST_MODEL: 'mediaStudio.lastModel',
  MODEL_SQUAD_ASSIGNMENTS: 'modelSquad.assignments',
  SEND_ON_ENTER: 'composer.sendOnEnter',
  SEND_MODIFIER: 'composer.sendModifier',
  STICKY_PROMPT_PAYLOAD: 'composer.stickyPrompt',
  JINA_API_KEYS: 'rtd.jina.apiKeys',
  GOOGLE_API_KEYS: 'rtd.google.apiKeys',
  GOOGLE_CSE_ID: 'rtd.google.cseId',
  BRAVE_API_KEYS: 'rtd.brave.apiKeys',
  TAVILY_API_KEYS: 'rtd.tavily.apiKeys',
  EXA_API_KEYS: 'rtd.exa.apiKeys',
  OLLAMA_API_KEYS: 'rtd.ollama.apiKeys',
  SEARXNG_INFO: 'rtd.searXng.info',
  /** Places that users have pinned; no screen shows them now. */
  EASY_ACCESS_ITEMS: 'commandPalette.easyAccessItems',
  /** The slug of a workspace that is being made. */
  UNFINISHED_WORKSPACE: 'workspaces.unfinished',
  WORKSPACE_TRAY_IS_COLLAPSED: 'workspaceTray.isCollapsed',
  /** The conversations that the user has pinned and opened last. */
  SIDEBAR_CONVERSATIONS: 'shellSidebar.conversations',
  SHORTCUT_BINDINGS: 'keyboardShortcuts.bindings',
  ENVIRONMENTS: 'environments.configuration',
  /** Where the organization signs in, and as whom the user did last. */
  SIGN_IN: 'account.signIn',
  ORGANIZATION_BRANDING: 'organizationBrandingCache',

  CONVERSATION: {
    RESPONSE_METRICS_DISPLAY_TYPE: 'conversation.responseMetricsDisplayType',
    AUTO_ARCHIVE_ENABLED: 'conversation.autoArchiveEnabled',
    AUTO_ARCHIVE_DAYS: 'conversation.autoArchiveDays',
    AUTO_ARCHIVE_LAST_RUN_AT: 'conversation.autoArchiveLastRunAt',
    /** The first deletion whose words the index of the search still knows. */
    WORDS_DELETED_AT: 'conversation.wordsDeletedAt',
    SHOW_SYSTEM_PROMPT_IN_EMPTY_STATE: 'conversation.showSystemPromptInEmptyState',
    SHOW_MESSAGE_TIMESTAMPS: 'conversation.showMessageTimestamps',
    IS_EXPERT_MODE_ENABLED: 'conversation.isExpertModeEnabled',
    DEFAULT_USER_PERSONA_ID: 'conversation.defaultUserPersonaId',
    TREE: {
      SHOW_EMPTY_FOLDERS: 'conversation.tree.showEmptyFolders',
      ACTIONS_PILL_PINNED: 'conversation.tree.actionsPillPinned',
    },
  },
  SEARCH: {
    CONVERSATIONS_SCOPE: 'search.conversationsScope',
  },
  AGENT_MODE: {
    TURN_DIFF_SUMMARY_ENABLED: 'agentMode.turnDiffSummaryEnabled',
    PERSIST_TOOL_CALLS: 'agentMode.persistToolCalls',
    LOCAL_PROVIDERS: 'agentMode.localProviders',
    PREFERRED_EDITOR_ID: 'agentMode.preferredEditorId',
    VIM_MODE_ENABLED: 'agentMode.vimModeEnabled',
  },
  DEFAULTS: {
    PROJECT_ID: 'defaults.projectId',
    PROMPT_FOLDER_ID: 'defaults.promptFolderId',
    PERSONA_FOLDER_ID: 'defaults.personaFolderId',
    USER_PERSONA_FOLDER_ID: 'defaults.userPersonaFolderId',
    TURNSTILE_FOLDER_ID: 'defaults.turnstileFolderId',
    KNOWLEDGE_STACK_FOLDER_ID: 'defaults.knowledgeStackFolderId',
  },
  KNOWLEDGE_STACK: {
    COMPOSE_DEFAULTS: 'knowledgeStack.composeDefaults',
  },
  RTD: {
    DEFAULT_MODE: 'rtd.defaultMode',
    DEFAULT_SEARCH_PROVIDER: 'rtd.defaultSearchProvider',
  },
  PELLORE: {
    HOST: 'pellore.host',
    TOKEN: 'pellore.token',
    AUTO_CONNECT: 'pellore.autoConnect',
    COMMAND_PATHS: 'pellore.commandPaths',
  },
  ONBOARDING: {
    PRE_SEED_VERSION: 'onboarding.preSeedVersion',
    SEEDED_ITEMS: 'onboarding.seededItems',
    FIRST_USE_CARD_DISMISSED: 'onboarding.firstUseCardDismissed',
  },
  SKILLS: {
    CUSTOM_REPOS: 'skills.customRepos',
    REPO_DISCOVERY_CACHE: 'skills.repoDiscoveryCache',
  },
  ATTACHMENTS_STUDIO: {
    METADATA_TAG_COUNT: 'attachmentsStudio.metadataTagCount',
    AUTO_PROCESS_METADATA_ON_UPLOAD: 'attachmentsStudio.autoProcessMetadataOnUpload',
    /** "auto", "manual" (asks for each upload) or "off". */
    IMAGE_REDUCTION_MODE: 'attachmentsStudio.imageReduction.mode',
    IMAGE_REDUCTION_QUALITY: 'attachmentsStudio.imageReduction.quality',
    WEBSITE_PROVIDER: 'attachmentsStudio.website.provider',
    WEBSITE_CONTENT_FORMAT: 'attachmentsStudio.website.contentFormat',
    /** Belongs to this device, whatever workspace is open. */
    CAPTURE_ENABLED: 'attachmentsStudio.captureEnabled',
    WEBSITE_DEFUDDLE_REMOVE_EXACT_SELECTORS: 'attachmentsStudio.website.removeExactSelectors',
    WEBSITE_DEFUDDLE_REMOVE_PARTIAL_SELECTORS: 'attachmentsStudio.website.removePartialSelectors',
    WEBSITE_DEFUDDLE_REMOVE_HIDDEN_ELEMENTS: 'attachmentsStudio.website.removeHiddenElements',
    WEBSITE_DEFUDDLE_REMOVE_LOW_SCORING: 'attachmentsStudio.website.removeLowScoring',
    WEBSITE_DEFUDDLE_REMOVE_SMALL_IMAGES: 'attachmentsStudio.website.removeSmallImages',
    WEBSITE_DEFUDDLE_REMOVE_IMAGES: 'attachmentsStudio.website.removeImages',
    WEBSITE_DEFUDDLE_REMOVE_CONTENT_PATTERNS: 'attachmentsStudio.website.removeContentPatterns',
    WEBSITE_DEFUDDLE_STANDARDIZE: 'attachmentsStudio.website.standardize',
    WEBSITE_DEFUDDLE_CONTENT_SELECTOR: 'attachmentsStudio.website.contentSelector',
    WEBSITE_DEFUDDLE_INCLUDE_REPLIES: 'attachmentsStudio.website.includeReplies',
  },
  RENDERER: {
    HIGHLIGHT: {
      LAZY_ENABLED: 'renderer.highlight.lazyEnabled',
      ROOT_MARGIN: 'renderer.highlight.rootMargin',
      MAX_BLOCK_CHARS_HIGHLIGHT: 'renderer.highlight.maxBlockCharsHighlight',
      DEHIGHLIGHT_ENABLED: 'renderer.highlight.dehighlightEnabled',
      DEHIGHLIGHT_DISTANCE_PX: 'renderer.highlight.dehighlightDistancePx',
    },
  },
} as const

/** The row that holds a workspace's lock record; without it its secrets can never be read again. */
export const PASSPHRASE_META_KEY = 'workspace.passphraseMeta'

/** Rows whose values are encrypted once the workspace has a passphrase. */
export const ENCRYPTABLE_SETTING_KEYS: ReadonlySet<string> = new Set([
  SETTINGS_KEYS.JINA_API_KEYS,
  SETTINGS_KEYS.GOOGLE_API_KEYS,
  SETTINGS_KEYS.GOOGLE_CSE_ID,
  SETTINGS_KEYS.BRAVE_API_KEYS,
  SETTINGS_KEYS.TAVILY_API_KEYS,
  SETTINGS_KEYS.EXA_API_KEYS,
  SETTINGS_KEYS.OLLAMA_API_KEYS,
  SETTINGS_KEYS.SEARXNG_INFO,
  SETTINGS_KEYS.PELLORE.TOKEN,
  // Variables of an environment are often API keys.
  SETTINGS_KEYS.ENVIRONMENTS,
])

/** Overrides of the built-in prompts; they hold in every workspace. */
export const PROMPT_OVERRIDE_KEY_PREFIX = 'customPrompts.'

/** Further rows that belong to the whole device. They lie in the default workspace's file, among its own settings. */
export const MASTER_SETTING_KEYS: readonly string[] = [
  SETTINGS_KEYS.EASY_ACCESS_ITEMS,
  SETTINGS_KEYS.SIGN_IN,
  SETTINGS_KEYS.ORGANIZATION_BRANDING,
  SETTINGS_KEYS.DATA_BACKUP_DETAILS,
  SETTINGS_KEYS.UNFINISHED_WORKSPACE,
]

/** What holds texts of one workspace or names things in it. A new workspace that takes over the settings gets none of it. */
export const OWN_SETTING_KEYS: readonly string[] = [
  SETTINGS_KEYS.STICKY_PROMPT_PAYLOAD,
  SETTINGS_KEYS.SIDEBAR_CONVERSATIONS,
  SETTINGS_KEYS.CONVERSATION.DEFAULT_USER_PERSONA_ID,
  SETTINGS_KEYS.CONVERSATION.WORDS_DELETED_AT,
  ...Object.values(SETTINGS_KEYS.DEFAULTS),
  // These name what a first start has put into the library, which is not copied.
  ...Object.values(SETTINGS_KEYS.ONBOARDING),
]

/** Whether a row belongs to the whole device, whatever workspace is open. */
export const isMasterSetting = (key: string): boolean => MASTER_SETTING_KEYS.includes(key) || key.startsWith(PROMPT_OVERRIDE_KEY_PREFIX)
