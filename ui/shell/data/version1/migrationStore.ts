/*
 * Runs the chosen migrations one after the other as a single background job and keeps one status
 * for each item. The function run sets up the abort controller, the statuses and the job, then
 * hands runStep to the work it was given. There the result or error of a step becomes the item's
 * new status, so one failed step does not keep the next from running. The items from the database
 * share one opened copy of the old file, and the attachments follow once that copy is closed.
 */
import type { LegacyMigrationItem, MigrationContext, MigrationOutcome, MigrationStatus } from './migrationStatus.ts'
import { defineStore } from 'pinia'
import { ref, shallowRef } from 'vue'
import { runJob } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNotes, formatNumber } from '#ui/core/i18n/languageFormats.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { migrateAttachmentFiles } from './migrateAttachments.ts'
import { migrateConversations } from './migrateConversations.ts'
import { migratePrompts } from './migratePrompts.ts'
import { migrateProviders } from './migrateProviders.ts'
import { withOldDatabase } from './oldDatabase.ts'

/** In the order in which they run. */
const MIGRATIONS: Record<LegacyMigrationItem, (context: MigrationContext) => Promise<MigrationOutcome>> = {
  prompts: migratePrompts,
  conversations: migrateConversations,
  providers: migrateProviders,
}

/**
 * What run gives to each step. The database is added in migrateData, as the attachments step has
 * none.
 */
type Control = Pick<MigrationContext, 'signal' | 'report'>
/**
 * Resolves even when the step has failed, since the error goes into the item's status instead of
 * being thrown.
 */
type RunStep = (item: MigrationStatus['item'], work: (control: Control) => Promise<MigrationOutcome>) => Promise<void>

/** One kind of item, and what a damaged page of the file has cost of it. */
async function migrateItem(item: LegacyMigrationItem, context: MigrationContext): Promise<MigrationOutcome> {
  // The map of losses is shared by all items of a run and grows while tables are read. Remembering
  // the tables in it beforehand charges a loss to the item that first met the damage, and not
  // again to later ones.
  const { losses } = context.database
  const known = new Set(losses.keys())
  const outcome = await MIGRATIONS[item](context)
  // A table that was copied without losing a row has the count 0 and is left out.
  const counts = [...losses].flatMap(([table, count]) => known.has(table) || count === 0 ? [] : [count])
  if (counts.length === 0)
    return outcome
  // One unknown count makes the whole sum unknown, which is passed on as 0: counts of 3 and 2 give
  // 5, but 3 and undefined give 0.
  const lost = counts.includes(undefined) ? 0 : counts.reduce<number>((sum, count) => sum + count!, 0)
  return { ...outcome, lost: t('settings.dataMigrate.lost', { count: formatNumber(lost) }, lost) }
}

/**
 * A total failure goes before all else. A step that ends after a stop is 'partly', even if it has
 * no failures.
 */
function stateOf({ failures, hasFailed, lost }: MigrationOutcome, wasStopped: boolean): MigrationStatus['state'] {
  if (hasFailed)
    return 'error'
  return wasStopped || lost || failures.length > 0 ? 'partly' : 'success'
}

/**
 * A total failure is told by the number of failures alone. Otherwise the parts that do not apply
 * are passed to formatNotes as false or undefined.
 */
function describe({ detail, failures, hasFailed, lost }: MigrationOutcome, wasStopped: boolean): string {
  const count = { count: formatNumber(failures.length) }
  if (hasFailed)
    return t('settings.dataMigrate.noneTaken', count, failures.length)
  return formatNotes([
    detail,
    failures.length > 0 && t('settings.dataMigrate.notTaken', count, failures.length),
    lost,
    wasStopped && t('settings.dataMigrate.stopped'),
  ])
}

/** Brings the data of version 1 into the open workspace. It goes on while the user is elsewhere. */
export const useMigrationStore = defineStore('migrationStore', () => {
  const toast = useAppToast()
  const migrationStatuses = shallowRef<MigrationStatus[]>([])
  const isRunning = ref(false)
  let stopper = new AbortController()
  /** What was already imported stays. */
  const stop = () => stopper.abort()

  function change(item: MigrationStatus['item'], values: Partial<MigrationStatus>): void {
    // A shallowRef reacts only when its value is replaced, so a changed status needs a new array.
    // An item that is not in the list changes nothing.
    migrationStatuses.value = migrationStatuses.value.map(status => status.item === item ? { ...status, ...values } : status)
  }

  async function run(items: MigrationStatus['item'][], work: (runStep: RunStep) => Promise<void>): Promise<void> {
    // A second call during a run resolves at once and leaves that run alone.
    if (isRunning.value)
      return
    isRunning.value = true
    // An aborted controller cannot be used again, so each run gets a new one. The stop function
    // reads the variable when called and so reaches the present run.
    stopper = new AbortController()
    migrationStatuses.value = items.map(item => ({ item, state: 'waiting' }))
    const ended = await Result.from(() => runJob({ name: t('settings.dataMigrate.title') }, async (job) => {
      const { signal } = stopper
      // Cancelling the job leads to the same signal as stop, so the steps have only one to watch.
      job.signal.addEventListener('abort', stop)
      await work(async (item, migrate) => {
        // A step that has not begun when the run is stopped stays 'waiting'.
        if (signal.aborted)
          return
        const report: Control['report'] = (done, total, detail) => {
          change(item, { detail, progress: { done, total } })
          job.report({ progress: done / total, detail })
        }
        change(item, { state: 'running' })
        const outcome = await Result.from(() => migrate({ signal, report }))
        if (outcome.isOk) {
          return change(item, {
            ...outcome.value,
            detail: describe(outcome.value, signal.aborted),
            state: stateOf(outcome.value, signal.aborted),
            progress: undefined,
          })
        }
        // An error after a stop is taken as its consequence: the item goes back to 'waiting'
        // without a log entry or an error text.
        if (signal.aborted)
          return change(item, { state: 'waiting', detail: undefined, progress: undefined })
        logError('Failed to migrate', item, outcome.error)
        change(item, { state: 'error', detail: outcome.error.message, progress: undefined })
      })
    }))
    // Reached after a failed job too, because its error is held in ended. Otherwise no further run
    // could start.
    isRunning.value = false
    if (ended.isErr) {
      logError('Failed to open selected Vorn App 1.x database file for migration', ended.error)
      // Errors of steps are dealt with above, so this one comes from around them, such as from
      // opening the file. Only items that had no turn take it on; finished ones keep their result.
      migrationStatuses.value.filter(({ state }) => state === 'waiting').forEach(({ item }) => change(item, { state: 'error', detail: ended.error.message }))
    }
    if (!stopper.signal.aborted)
      announceEnd()
  }

  // A single item is called by its own name, several by a common word. Mixed results, or a
  // 'partly' among them, give a warning.
  function announceEnd(): void {
    const [first, ...others] = migrationStatuses.value
    const item = t(`settings.dataMigrate.${others.length > 0 ? 'data' : `items.${first!.item}`}`)
    const states = migrationStatuses.value.map(({ state }) => state)
    const [severity, summary, text] = states.every(state => state === 'error')
      ? ['error', 'error', 'migrationFail'] as const
      : states.every(state => state === 'success') ? ['success', 'done', 'migrationComplete'] as const : ['warn', 'warning', 'migrationPartly'] as const
    toast.add({ severity, summary: t(summary), detail: t(`settings.dataMigrate.${text}`, { item }), life: 8000 })
  }

  /** The workspace stays the same: nobody can switch before the run has ended. */
  const attachmentsStep = (runStep: RunStep, archive: File) =>
    runStep('attachments', control => migrateAttachmentFiles(archive, useWorkspacesStore().activeWorkspace!.slug, control))

  function migrateData(chosen: readonly LegacyMigrationItem[], database: File, attachments?: File | null): Promise<void> {
    // The order comes from MIGRATIONS and not from the caller: providers and prompts chosen in
    // that order run as prompts, then providers.
    const items = (Object.keys(MIGRATIONS) as LegacyMigrationItem[]).filter(item => chosen.includes(item))
    return run([...items, ...attachments ? ['attachments' as const] : []], async (runStep) => {
      // Inside the callback, database is the opened copy and hides the File of the same name. If
      // opening throws, the attachments step is not reached, and run marks it as failed with the
      // rest.
      await withOldDatabase(database, async (database) => {
        for (const item of items)
          await runStep(item, control => migrateItem(item, { ...control, database }))
      })
      if (attachments)
        await attachmentsStep(runStep, attachments)
    })
  }

  return {
    migrationStatuses,
    isRunning,
    migrateData,
    migrateAttachments: (attachments: File) => run(['attachments'], runStep => attachmentsStep(runStep, attachments)),
    stop,
    resetMigrationStatuses: () => { migrationStatuses.value = [] },
  }
})
