/*
 * Brings archives into the workspace and tells the user how it went. For each archive,
 * importArchive runs a job: the desktop side unpacks it and answers with metadata, from which
 * takeInStacks makes the stacks. Files chosen by the user and archives fetched from a server both
 * go this way. For several files, importStacks adds up the outcomes, and feedbackOf turns the sum
 * into one message.
 */
import type { ToastMessage } from '#ui/core/notices/toast.ts'
import type { ImportOutcome, StacksPlace } from './takeInStacks.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNotes } from '#ui/core/i18n/languageFormats.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { choosePaths } from '#ui/kit/overlays/choosePaths.ts'
import { fetchKnowledgeStacks } from '../records/knowledgeStacks.ts'
import { listen } from '../sources/stackFiles.ts'
import { takeInStacks } from './takeInStacks.ts'

/**
 * Rejects if the desktop side reports a failure, whereas single stacks that fail are listed in the
 * outcome. A caller thus has to handle both.
 */
export function importArchive(filePath: string, place: StacksPlace = {}): Promise<ImportOutcome> {
  const desktop = requireDesktopApi()
  return runJob({ name: t('knowledgeStack.import.job', { name: filePath.split(/[\\/]/).at(-1) }) }, async ({ signal, report }) => {
    const importId = generateId()
    const workspaceSlug = useWorkspacesStore().activeWorkspace!.slug
    // Set up before the import is requested, so that its first reports are heard. The id keeps the
    // progress of other imports out of this job.
    const stop = listen(
      'knowledgeStackV2:importProgress',
      progress => progress.importId === importId && progress.overallProgress !== undefined && report({ progress: progress.overallProgress / 100 }),
    )
    signal.addEventListener('abort', () => desktop.send('knowledgeStackV2:cancelImport', { importId }))
    try {
      // The ids are collected before the import begins. Both the desktop side and takeInStacks get
      // this same state, so they judge by the same list which stacks were there before.
      const knownStackIds = new Set((await fetchKnowledgeStacks()).map(({ id }) => id))
      const answer = await desktop.sendAndReceive('knowledgeStackV2:import', { importId, filePath, workspaceSlug, knownStackIds: [...knownStackIds] })
      if (!answer.success)
        throw new Error(answer.error || 'Import failed')
      const { failed, ...outcome } = await takeInStacks(answer.metadata, knownStackIds, place)
      // What the desktop side lists as missing counts as failed, too, and comes first in the list.
      return { ...outcome, failed: [...answer.missing, ...failed] }
    }
    finally {
      stop()
    }
  })
}

/** A ready-made archive that a server has. */
export async function importArchiveFrom(url: string): Promise<ImportOutcome> {
  // The id made here belongs to the download alone. Another one is made in importArchive, so the
  // job's progress covers the import and not the download.
  const filePath = await requireDesktopApi().sendAndReceive('knowledgeStackV2:downloadImportFile', { url, importId: generateId() })
  if (!filePath)
    throw new Error(`The archive could not be fetched: ${url}`)
  // The source marks these stacks as not chosen by the user from a file; without it, toStackRow
  // would fall back on "custom".
  return importArchive(filePath, { source: 'ootb' })
}

export function feedbackOf({ imported, skipped, failed }: ImportOutcome): Pick<ToastMessage, 'severity' | 'detail'> {
  // Gives a list of one note or none, so that numbers of zero vanish when the lists are spread
  // together.
  const count = (key: string, number: number) => number > 0 ? [t(`knowledgeStack.import.feedback.${key}`, {}, number)] : []
  // Nothing new and nothing failed means that the stacks were there already. A single one is
  // named, several are counted.
  if (imported === 0 && failed.length === 0 && skipped.length > 0) {
    return {
      severity: 'warn',
      detail: skipped.length === 1
        ? t('knowledgeStack.import.feedback.alreadyExistsSkipped', { itemName: skipped[0] })
        : t('knowledgeStack.import.feedback.allSkipped', {}, skipped.length),
    }
  }
  const detail = formatNotes([
    ...count('successImported', imported),
    ...count('summarySkippedDuplicates', skipped.length),
    ...count('summaryFailed', failed.length),
  ])
  // Failures beside successes give a warning, failures alone an error. With 2 imported, 1 skipped
  // and 1 failed, the message is a warning with three notes; with 0 imported and 2 failed, it is
  // an error. Skipped stacks do not lower a success.
  return { severity: failed.length === 0 ? 'success' : imported > 0 ? 'warn' : 'error', detail }
}

/** Brings the stacks of archives, which the user chooses, into a folder, one archive after the other. */
export async function importStacks(folderId?: string): Promise<void> {
  const filters = [{ name: 'Vorn Knowledge Stack Export', extensions: ['vornks'] }, { name: 'All Files', extensions: ['*'] }]
  const showDialog = async () =>
    (await requireDesktopApi().sendAndReceive('openDialog', 'showOpenDialog', { properties: ['openFile', 'multiSelections'], filters })).filePaths
  const outcomes: ImportOutcome[] = []
  for (const filePath of await choosePaths('files', t('knowledgeStack.import.label'), showDialog)) {
    // Wrapping each import in a Result lets the loop go on with the next file after a failure.
    const outcome = await Result.from(() => importArchive(filePath, { folderId }))
    // The list of jobs shows why.
    if (outcome.isErr)
      logError('[ks2] import failed', outcome.error)
    else
      outcomes.push(outcome.value)
  }
  // Reached if no file was chosen or if each import failed as a whole. There is then no outcome to
  // sum up.
  if (outcomes.length === 0)
    return
  // The lists are joined rather than counted, since feedbackOf needs the name when exactly one
  // stack was skipped.
  const outcome = {
    imported: outcomes.reduce((sum, { imported }) => sum + imported, 0),
    skipped: outcomes.flatMap(({ skipped }) => skipped),
    failed: outcomes.flatMap(({ failed }) => failed),
  }
  useAppToast().add({ ...feedbackOf(outcome), summary: t('knowledgeStack.import.done'), life: 5000 })
}
