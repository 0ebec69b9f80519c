/*
 * Brings items into one Toolbox section from given text, from the clipboard or from the built-in
 * set, and sums up the result in a toast. Text is parsed first and then handed to the section's
 * importer, together with the callbacks for questions about variables and programs. Built-in items
 * need no parsing and come straight from the stores. Both ways end in the same report and share
 * one flag, which turns a second import away while the first still runs.
 */
import type { AskAboutVariables } from '#ui/data/environments/foreignVariables.ts'
import type { ToolboxSection } from '../toolboxSections.ts'
import type { AskAboutPrograms, ImportOutcome } from './importItems.ts'
import { ref } from 'vue'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { useVariableQuestion } from '#ui/kit/overlays/useVariableQuestion.ts'
import { useLiveContextsStore } from '../../library/liveContextsStore.ts'
import { useToolsStore } from '../../library/toolsStore.ts'
import { useToolboxShell } from '../useToolboxShell.ts'
import { handleAutoCreateToolsetsForImportedTools } from './autoCreateToolsets.ts'
import { importLiveContexts, importTools, importToolsets } from './importItems.ts'
import { parsePasted } from './importShapes.ts'

/**
 * The entries are called with the same five arguments in this order, and two of them are plain
 * references, so the order must match what those functions take. For tools the fourth argument is
 * dropped, because there it equals the third: both are the open folder of the tools section.
 */
const importers: Record<
  ToolboxSection,
  (value: unknown, ask: AskAboutVariables, folderId: string, toolFolderId: string, askAboutPrograms: AskAboutPrograms) => Promise<ImportOutcome | undefined>
> = {
  'tools': (value, ask, folderId, _, askAboutPrograms) => importTools(value, ask, folderId, askAboutPrograms),
  'toolsets': importToolsets,
  'live-contexts': importLiveContexts,
}

/** Imports what others have written, or what the program comes with, and reports the outcome in one message. */
export function useToolboxImport() {
  const toast = useAppToast()
  const askAboutVariables = useVariableQuestion()
  const { confirmAction } = useConfirmDialogs()
  const { sections, wordInText, selectedFolderId, selectFolder, fail } = useToolboxShell()
  // One flag for importText and importDefaults of the same useToolboxImport call: while either
  // runs, the other returns at once.
  const isImporting = ref(false)

  // The defaults let an importer leave out what it has nothing to say about; storeDefaults gives
  // only counts. The problems alone decide the look: 3 imported and 1 skipped gives a warning that
  // holds both sentences and stays for 6000 ms.
  function report(
    section: ToolboxSection,
    { imported, skipped, toolsets = 0, missingTools = [], renamedTools = [], guardedTools = [], unusable = [], failed = [] }: ImportOutcome,
  ): void {
    // The count goes in twice, as the number in the message and as the choice of the word's form,
    // so that the two agree.
    const item = (count: number) => ({ count, item: wordInText(section, count) })
    // Each entry is either false or a finished sentence. The filter drops the false ones, and the
    // order here is the order in the message.
    const problems = [
      skipped > 0 && t('toolbox.import.skipped', item(skipped)),
      missingTools.length > 0 && t('toolbox.import.missingTools', { tools: formatList(missingTools) }),
      renamedTools.length > 0 && t('toolbox.import.renamedTools', { tools: formatList(renamedTools) }),
      guardedTools.length > 0 && t('toolbox.import.guardedTools', { tools: formatList(guardedTools) }),
      unusable.length > 0 && t('toolbox.import.unusable', { items: formatList(unusable) }),
      failed.length > 0 && t('toolbox.import.failed', { items: formatList(failed) }),
    ].filter(problem => problem !== false)
    // The number of toolsets only picks the message key and is not passed on: 3 tools with 1
    // toolset uses doneWithToolsets with a count of 3.
    const done = imported > 0 ? [t(toolsets > 0 ? 'toolbox.import.doneWithToolsets' : 'toolbox.import.done', item(imported))] : []
    toast.add({
      severity: problems.length ? 'warn' : 'success',
      summary: t(problems.length ? 'warning' : 'done'),
      detail: [...done, ...problems].join(' '),
      life: problems.length ? 6000 : 3000,
    })
  }

  async function askAboutPrograms(programs: string[]): Promise<boolean> {
    // A browser alone runs no programs.
    if (!isRunningAsApp)
      return true
    // Stays false unless onConfirm runs, so leaving the dialog in another way counts as a no.
    let isAllowed = false
    // Without the await, the function would return false before anyone could answer.
    await confirmAction({
      header: t('toolbox.import.runPrograms'),
      message: [t('toolbox.import.runProgramsNote'), ...programs].join('\n\n'),
      acceptLabel: t('import'),
      isAlwaysAsked: true,
      onConfirm: () => isAllowed = true,
    })
    return isAllowed
  }

  /** True when the text could be used. */
  async function importText(section: ToolboxSection, text: string): Promise<boolean> {
    // Two imports at once would not see what the other one stores.
    if (isImporting.value)
      return false
    // Set before the first await, so no other call can slip in between the check above and this
    // line.
    isImporting.value = true
    try {
      let value: unknown
      try {
        // Parsing has a try of its own so that unreadable text gets the "unknown" message, not the
        // general one for a failed import.
        value = parsePasted(text)
      }
      catch (error) {
        return fail(t('toolbox.import.unknown'), error as Error)
      }
      // The folder ids are read before the importer starts, so opening another folder during a
      // question does not change the ids it was given. The await must stay: without it a rejection
      // would miss the catch below, and the flag would be cleared too early.
      const outcome = await importers[section](value, askAboutVariables, selectedFolderId.value[section], selectedFolderId.value.tools, askAboutPrograms)
      if (!outcome)
        return false
      // Text that parses but fits no known shape is told in the same words as text that does not
      // parse.
      if (outcome.isUnknown)
        return fail(t('toolbox.import.unknown'), new Error('No known shape'))
      // The result is true even if items were skipped or failed; the toast tells of those.
      report(section, outcome)
      return true
    }
    catch (error) {
      return fail(t('toolbox.import.error'), error as Error)
    }
    finally {
      // Runs after the early returns above as well, so no outcome leaves the flag set.
      isImporting.value = false
    }
  }

  async function importFromClipboard(section: ToolboxSection): Promise<void> {
    // A clipboard that cannot be read is logged and then treated like an empty one, so both end in
    // the same notice.
    const text = await navigator.clipboard.readText().catch((error) => {
      logError('The clipboard cannot be read', error)
      return ''
    })
    // Trimming only serves the test for blank text; the importer gets the text as it was.
    if (text.trim())
      await importText(section, text)
    else
      toast.add({ severity: 'info', summary: t('toolbox.import.emptyClipboard'), life: 4000 })
  }

  // Catches nothing itself: whatever is thrown here reaches importDefaults, which tells it.
  async function storeDefaults(section: ToolboxSection): Promise<ImportOutcome> {
    if (section === 'live-contexts') {
      const { liveContexts, ignoredCount } = (await useLiveContextsStore().importOOTBLiveContexts()).unwrap()
      return { imported: liveContexts.length, skipped: ignoredCount }
    }
    const store = useToolsStore()
    // Tools are imported for the toolsets section too, and before its toolsets.
    const { tools, ignoredCount } = (await store.importOOTBTools()).unwrap()
    const created = await handleAutoCreateToolsetsForImportedTools(tools)
    // For tools, the created toolsets are only a side result, which changes the wording of the
    // report.
    if (section === 'tools')
      return { imported: tools.length, skipped: ignoredCount, toolsets: created }
    const { toolsets } = (await store.importOOTBToolsets()).unwrap()
    // Created and built-in toolsets count together: 2 and 3 give 5 imported and 0 skipped. The
    // ignored count comes from the tools and is passed on only if no toolset came in: 0 and 0 with
    // 4 ignored gives 4 skipped.
    return { imported: created + toolsets.length, skipped: created + toolsets.length ? 0 : ignoredCount }
  }

  async function importDefaults(section: ToolboxSection): Promise<void> {
    if (isImporting.value)
      return
    isImporting.value = true
    try {
      const outcome = await storeDefaults(section)
      report(section, outcome)
      // Built-in items lie in a folder of their own, which few users have open.
      if (outcome.imported > 0)
        selectFolder(section, sections[section].builtInFolderId)
    }
    catch (error) {
      // The 2 is no real count. It asks for a plural form, since no number is known after a
      // failure.
      fail(t('toolbox.import.defaultsError', { item: wordInText(section, 2) }), error as Error)
    }
    finally {
      isImporting.value = false
    }
  }

  return { isImporting, importText, importFromClipboard, importDefaults }
}
