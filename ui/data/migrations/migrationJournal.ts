/*
 * Gathers the SQL texts of the entries into one ordered list, pairing them with a time and a tag.
 * Nothing is executed here; the list is plain data for whatever applies it. Order matters because
 * later entries build on earlier ones: the persona studio tables refer to the tags table from the
 * power prompt entry, and the turnstile backfill needs the folder table and folderId column added
 * just before it. A new entry needs both an import and a record at the end of the list, since an
 * import alone has no effect.
 */
import initMigrations from './entries/0000_initMigrations.ts'
import createPromptsLibraryTables from './entries/0001_createPromptsLibraryTables.ts'
import addVisibilityColumnToMessages from './entries/0002_addVisibilityColumnToMessages.ts'
import addLastUsedColumnToPromptsLibrary from './entries/0003_addLastUsedColumnToPromptsLibrary.ts'
import addPersonaInfoToConversationTextChatSplit from './entries/0004_addPersonaInfoToConversationTextChatSplit.ts'
import addKnowledgeStackTables from './entries/20250723203806_addKnowledgeStackTables.ts'
import addIgnoreRulesColumnToKnowledgeStackFolders from './entries/20250814183852_addIgnoreRulesColumnToKnowledgeStackFolders.ts'
import addPersonaFoldersTable from './entries/20250821221455_addPersonaFoldersTable.ts'
import updateConversationTextMessageSearchTrigger from './entries/20250930174211_updateConversationTextMessageSearchTrigger.ts'
import addLanguageModelAvatars from './entries/20251001180855_addLanguageModelAvatars.ts'
import addNotificationsTable from './entries/20251007224945_addNotificationsTable.ts'
import setCodeCollapseDefaultSetting from './entries/20251017150859_setCodeCollapseDefaultSetting.ts'
import addShadowPersonaTables from './entries/20251113153712_addShadowPersonaTables.ts'
import addPowerPromptTables from './entries/20251128170056_addPowerPromptTables.ts'
import addCrewTables from './entries/20260116192540_addCrewTables.ts'
import addWebLinksToKnowledgeStack from './entries/20260121004532_addWebLinksToKnowledgeStack.ts'
import addWConversationsToKnowledgeStack from './entries/20260121164236_addWConversationsToKnowledgeStack.ts'
import addToolboxFolders from './entries/20260127193622_addToolboxFolders.ts'
import addPersonaStudioTables from './entries/20260228123000_addPersonaStudioTables.ts'
import addAgentTables from './entries/20260301015708_addAgentTables.ts'
import updateConversationTextMessageSearchTriggerForAgentModeExtras from './entries/20260304121000_updateConversationTextMessageSearchTriggerForAgentModeExtras.ts'
import addUserPersonas from './entries/20260305151000_addUserPersonas.ts'
import addSkillFolders from './entries/20260318120000_addSkillFolders.ts'
import addTurnstileEnhancementsColumns from './entries/20260325190329_addTurnstileEnhancementsColumns.ts'
import backfillLegacyTurnstileFolders from './entries/20260325201500_backfillLegacyTurnstileFolders.ts'
import addKnowledgeStackComposeProgress from './entries/20260327120000_addKnowledgeStackComposeProgress.ts'
import addKnowledgeStackComposeProgressCheckpoint from './entries/20260401110000_addKnowledgeStackComposeProgressCheckpoint.ts'
import addAttachmentsStudio from './entries/20260427123000_addAttachmentsStudio.ts'
import addCrewFolders from './entries/20260816201004_addCrewFolders.ts'
import addPersonaFolderHierarchy from './entries/20260908094625_addPersonaFolderHierarchy.ts'

/**
 * One step of the schema's history. Its sql can hold several statements: the toolbox folders entry
 * has six, divided by five marks. The mark, "--> statement-breakpoint", starts with two dashes, so
 * SQLite itself would read it as a comment. Semicolons could not serve as dividers, because a
 * trigger body contains semicolons of its own. As for time, a database file whose last entry is
 * 1774465409140 still has the backfill at 1774469700000 ahead of it, whereas an entry slipped in
 * with a time before 1774465409140 would count as already seen and never reach that file.
 */
export interface Migration {
  /** Decides whether a file has seen the entry: a new one needs a later time than the last. */
  when: number
  /**
   * The name of the entry's source file without its extension. The first five use a four-digit
   * counter and the later ones a fourteen-digit time, and sorting the tags as text gives the same
   * order as the list. Do not work out the time from the tag or the reverse: for the toolbox
   * folders entry both give the same second in UTC, but for the attachments studio entry they lie
   * hours apart. The compiler cannot tell if a tag sits beside the wrong import, as both are plain
   * strings, so check the pair by hand when adding one.
   */
  tag: string
  /** Statements, separated by the breakpoint mark. */
  sql: string
}

/**
 * Every change of the schema, in order. Files may have stopped at any entry, so a published one
 * never changes, and each statement must bear a second run.
 */
export const migrationJournal: readonly Migration[] = [
  { when: 1742585933237, tag: '0000_initMigrations', sql: initMigrations },
  { when: 1745833862398, tag: '0001_createPromptsLibraryTables', sql: createPromptsLibraryTables },
  { when: 1748550272048, tag: '0002_addVisibilityColumnToMessages', sql: addVisibilityColumnToMessages },
  { when: 1753148704874, tag: '0003_addLastUsedColumnToPromptsLibrary', sql: addLastUsedColumnToPromptsLibrary },
  { when: 1753201704028, tag: '0004_addPersonaInfoToConversationTextChatSplit', sql: addPersonaInfoToConversationTextChatSplit },
  { when: 1753303086940, tag: '20250723203806_addKnowledgeStackTables', sql: addKnowledgeStackTables },
  { when: 1755196732226, tag: '20250814183852_addIgnoreRulesColumnToKnowledgeStackFolders', sql: addIgnoreRulesColumnToKnowledgeStackFolders },
  { when: 1755814495864, tag: '20250821221455_addPersonaFoldersTable', sql: addPersonaFoldersTable },
  { when: 1759254131777, tag: '20250930174211_updateConversationTextMessageSearchTrigger', sql: updateConversationTextMessageSearchTrigger },
  { when: 1759342135437, tag: '20251001180855_addLanguageModelAvatars', sql: addLanguageModelAvatars },
  { when: 1759877385954, tag: '20251007224945_addNotificationsTable', sql: addNotificationsTable },
  { when: 1760713739904, tag: '20251017150859_setCodeCollapseDefaultSetting', sql: setCodeCollapseDefaultSetting },
  { when: 1763048232306, tag: '20251113153712_addShadowPersonaTables', sql: addShadowPersonaTables },
  { when: 1764349256121, tag: '20251128170056_addPowerPromptTables', sql: addPowerPromptTables },
  { when: 1768591540919, tag: '20260116192540_addCrewTables', sql: addCrewTables },
  { when: 1768956332661, tag: '20260121004532_addWebLinksToKnowledgeStack', sql: addWebLinksToKnowledgeStack },
  { when: 1769013756687, tag: '20260121164236_addWConversationsToKnowledgeStack', sql: addWConversationsToKnowledgeStack },
  { when: 1769542582470, tag: '20260127193622_addToolboxFolders', sql: addToolboxFolders },
  { when: 1772281800000, tag: '20260228123000_addPersonaStudioTables', sql: addPersonaStudioTables },
  { when: 1772330228059, tag: '20260301015708_addAgentTables', sql: addAgentTables },
  {
    when: 1772648852125,
    tag: '20260304121000_updateConversationTextMessageSearchTriggerForAgentModeExtras',
    sql: updateConversationTextMessageSearchTriggerForAgentModeExtras,
  },
  { when: 1772723700000, tag: '20260305151000_addUserPersonas', sql: addUserPersonas },
  { when: 1773849600000, tag: '20260318120000_addSkillFolders', sql: addSkillFolders },
  { when: 1774465409140, tag: '20260325190329_addTurnstileEnhancementsColumns', sql: addTurnstileEnhancementsColumns },
  { when: 1774469700000, tag: '20260325201500_backfillLegacyTurnstileFolders', sql: backfillLegacyTurnstileFolders },
  { when: 1774612800000, tag: '20260327120000_addKnowledgeStackComposeProgress', sql: addKnowledgeStackComposeProgress },
  { when: 1775041200000, tag: '20260401110000_addKnowledgeStackComposeProgressCheckpoint', sql: addKnowledgeStackComposeProgressCheckpoint },
  { when: 1777333486000, tag: '20260427123000_addAttachmentsStudio', sql: addAttachmentsStudio },
  { when: 1786911004397, tag: '20260816201004_addCrewFolders', sql: addCrewFolders },
  { when: 1788860785642, tag: '20260908094625_addPersonaFolderHierarchy', sql: addPersonaFolderHierarchy },
]
