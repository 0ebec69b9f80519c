/*
 * Maps preference fields to their settings rows and to the functions that turn stored text into
 * typed values. A reader takes the row's text, or null when there is none, and falls back to a
 * default or an empty result when the text is of no use to it. The type at the end is derived from
 * these readers, so a new entry in the map needs no second declaration.
 */
import { BASE_LOCALE, DEVELOPER_LOCALE, normalizeLocaleCode } from '#ui/core/i18n/localeCodes.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { SETTINGS_KEYS } from './settingKeys.ts'

/**
 * Handed out as this same array when the stored list can't be used, so a caller that wants to
 * change the list must copy it first.
 */
export const DEFAULT_RENDERING_MODULES = ['markdown', 'gfm', 'code', 'codeCollapse', 'collapse', 'math', 'mermaid', 'links', 'citations', 'fileLinks']

export interface DataBackupDetails {
  /** Last backup, or the last time the reminder was acknowledged; milliseconds since the epoch. */
  lastActionTimeStamp?: number
  /** Milliseconds; 0 turns the reminder off. */
  backupInterval: number
  hasBeenBackedUpOnce: boolean
  snoozeUntil?: number
}

export type ConversationsSearchScope = 'active' | 'archived' | 'all'

/**
 * Keeps the row's key and its reader together, with `T` as the field's type.
 */
interface MirroredSetting<T> {
  key: string
  /** The field's value for the stored text, or for a missing or broken one. */
  read: (text: string | null) => T
}

/**
 * Lets TypeScript infer `T` from the reader. Entries that need more than a flag or plain text call
 * it directly: for `autoArchiveDays`, "30" gives 30, "abc" gives 0 through `|| 0`, and "-5" gives
 * 0 through `Math.max`.
 */
const setting = <T>(key: string, read: (text: string | null) => T): MirroredSetting<T> => ({ key, read })
/**
 * The default counts only for a missing row. Once there is text, "1" is true and anything else is
 * false, so "true" reads as false even where the default is true.
 */
const flag = (key: string, byDefault: boolean) => setting(key, text => text === null ? byDefault : text === '1')
/**
 * An empty stored text is kept, since `??` replaces just null and undefined.
 */
const text = (key: string, byDefault: string) => setting(key, stored => stored ?? byDefault)

/**
 * Takes the list whole or not at all: `["code", 1]` gives the defaults, not `["code"]`. An empty
 * array passes the test and stays empty, so switching off every module is respected.
 */
function readRenderingModules(stored: string | null): string[] {
  const modules = tryParseJson(stored)
  return Array.isArray(modules) && modules.every(id => typeof id === 'string') ? modules : DEFAULT_RENDERING_MODULES
}

/**
 * Text that parses to a number, a string or null gives undefined. The fields of an object are not
 * checked, so the cast is a promise to TypeScript and no test.
 */
function readBackupDetails(stored: string | null): DataBackupDetails | undefined {
  const details = tryParseJson(stored)
  return typeof details === 'object' && details !== null ? details as DataBackupDetails : undefined
}

/**
 * Accepts "legacy-2" and "v" with a whole number from 3 up, without leading zeros: "v3" and "v12"
 * pass, "v2", "v03" and "v3.1" don't. A refused name makes `updateTrack` null.
 */
const isUpdateTrack = (name: string | null) => name !== null && /^(?:legacy-2|v(?:[3-9]|[1-9]\d+))$/.test(name)

/** The preferences that screens bind to: each field, its row, and what a stored text means. */
export const mirroredSettings = {
  renderingModules: setting(SETTINGS_KEYS.RENDERING_MODULES, readRenderingModules),
  isCompactMode: flag(SETTINGS_KEYS.SPLITS_COMPACT_MODE, false),
  splitWidthType: text(SETTINGS_KEYS.SPLIT_WIDTH_TYPE, 'balanced'),
  dataBackupDetails: setting(SETTINGS_KEYS.DATA_BACKUP_DETAILS, readBackupDetails),
  isRTLEnabled: flag(SETTINGS_KEYS.ENABLE_RTL, false),
  isMiniMapEnabled: flag(SETTINGS_KEYS.ENABLE_MINI_MAP, true),
  isBranchBreadcrumbsEnabled: flag(SETTINGS_KEYS.ENABLE_BRANCH_BREADCRUMBS, true),
  isSpellcheckEnabled: flag(SETTINGS_KEYS.ENABLE_SPELLCHECK, true),
  isAutoUpdatesEnabled: flag(SETTINGS_KEYS.ENABLE_AUTO_UPDATES, true),
  updateTrack: setting(SETTINGS_KEYS.UPDATE_TRACK, stored => isUpdateTrack(stored) ? stored : null),
  isWebSecurityDisabled: flag(SETTINGS_KEYS.DISABLE_WEB_SECURITY, false),
  locale: setting(SETTINGS_KEYS.LOCALE, stored => stored === DEVELOPER_LOCALE ? stored : normalizeLocaleCode(stored ?? '') || BASE_LOCALE),
  quickCommandTriggerSymbol: text(SETTINGS_KEYS.QUICK_COMMAND_TRIGGER_SYMBOL, '\\'),
  sendModifier: text(SETTINGS_KEYS.SEND_MODIFIER, 'none'),
  responseMetricsDisplayType: text(SETTINGS_KEYS.CONVERSATION.RESPONSE_METRICS_DISPLAY_TYPE, 'tokensPerSec'),
  autoArchiveDays: setting(SETTINGS_KEYS.CONVERSATION.AUTO_ARCHIVE_DAYS, stored => Math.max(0, Number.parseInt(stored ?? '0', 10) || 0)),
  conversationsSearchScope: setting(
    SETTINGS_KEYS.SEARCH.CONVERSATIONS_SCOPE,
    (stored): ConversationsSearchScope => stored === 'archived' || stored === 'all' ? stored : 'active',
  ),
  showEmptyFolders: flag(SETTINGS_KEYS.CONVERSATION.TREE.SHOW_EMPTY_FOLDERS, true),
  showSystemPromptInEmptyState: flag(SETTINGS_KEYS.CONVERSATION.SHOW_SYSTEM_PROMPT_IN_EMPTY_STATE, true),
  showMessageTimestamps: flag(SETTINGS_KEYS.CONVERSATION.SHOW_MESSAGE_TIMESTAMPS, false),
  isTurnDiffSummaryEnabled: flag(SETTINGS_KEYS.AGENT_MODE.TURN_DIFF_SUMMARY_ENABLED, true),
  /** Empty stands for the file manager. */
  preferredEditorId: text(SETTINGS_KEYS.AGENT_MODE.PREFERRED_EDITOR_ID, ''),
  isVimModeEnabled: flag(SETTINGS_KEYS.AGENT_MODE.VIM_MODE_ENABLED, false),
  persistToolCalls: flag(SETTINGS_KEYS.AGENT_MODE.PERSIST_TOOL_CALLS, true),
  isActionsPillPinned: flag(SETTINGS_KEYS.CONVERSATION.TREE.ACTIONS_PILL_PINNED, false),
  isExpertModeEnabled: flag(SETTINGS_KEYS.CONVERSATION.IS_EXPERT_MODE_ENABLED, true),
}

/**
 * Takes the type of a field from what its `read` returns, so changing a reader's result changes
 * the type for those who use the field.
 */
export type MirroredSettings = { [K in keyof typeof mirroredSettings]: ReturnType<typeof mirroredSettings[K]['read']> }
