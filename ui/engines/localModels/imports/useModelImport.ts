/*
 * Leads an import from the choice of a model to the closing message. Picking comes first, then the
 * target's own question if it has one, then a background job that reports progress to the shared
 * store. The store's entry under the target's id drives the display and blocks a second import to
 * the same place.
 */
import type { ImportTeller, ModelImport, ModelSource } from '../../localEngine.ts'
import { computed, ref } from 'vue'
import { untilAborted } from '#shared/untilAborted.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { useImportsStore } from './importsStore.ts'
import { pickModel } from './pickModel.ts'

const text = (name: string, values = {}) => t(`modelHub.localModels.import.${name}`, values)

/** Where models of the user's own go: to the engines of this machine, or to a server elsewhere. */
export interface ImportTarget {
  /**
   * The key of the running import, so two targets with the same id would block each other.
   */
  id: string
  takesFolders: boolean
  /** Asks the user to confirm if need be, and then calls `begin`. */
  confirm?: (source: ModelSource, begin: () => unknown) => unknown
  /**
   * Success without a value means that the model is unusable, which is told as a failure.
   */
  take: (source: ModelSource, tell: ImportTeller, signal: AbortSignal) => ReturnType<ModelImport>
}

/** Takes over models that the user has already. */
export function useModelImport(target: () => ImportTarget, onImported: () => void) {
  const { running } = useImportsStore()
  const isPicking = ref(false)
  const current = computed(() => running.get(target().id))

  async function importModel(source: ModelSource): Promise<void> {
    // Read once, so that the entry is removed under the same id even if the target changes
    // meanwhile.
    const { id, take } = target()
    // Checked again after picking, as another import may have begun while a question was open.
    if (running.has(id))
      return
    const { name } = source
    const work = new AbortController()
    const cancel = () => work.abort()
    const imported = await Result.from(() => runJob({ name: text('importing'), isQuiet: true }, async (job) => {
      // Either the job or the user's own cancel can end the work.
      const signal = AbortSignal.any([job.signal, work.signal])
      // Progress that arrives after a cancel is ignored; it would put back an entry that has been
      // removed.
      const tell: ImportTeller = progress => signal.aborted || running.set(id, { name, cancel, ...progress })
      tell({ step: text('importing') })
      // An import can be cancelled even while the server is silent.
      return (await untilAborted(take(source, tell, signal), signal)).unwrap()
    }))
    // Success, failure and cancel all pass here, else the target would stay blocked.
    running.delete(id)
    // Who cancels needs no message.
    if (imported.isErr && imported.error.name === 'AbortError')
      return
    // An error and an unusable model both give undefined here; `isErr` tells them apart in the
    // message.
    const outcome = imported.unwrap(value => value, () => undefined)
    if (!outcome)
      return tellError(text('failed', { file: name, reason: imported.isErr ? translateDesktopError(imported.error.message) : text('unusable') }), 8000)
    const { isNew, message } = outcome
    useAppToast().add({
      severity: isNew ? 'success' : 'info',
      summary: t('done'),
      detail: message || text(isNew ? 'imported' : 'unchanged', { file: name }),
      life: 5000,
    })
    // Called for an unchanged model too, but not after a failure or a cancel.
    onImported()
  }

  async function pickAndImport(isFolder: boolean): Promise<void> {
    if (isPicking.value || current.value)
      return
    isPicking.value = true
    // Reset even if picking fails, so that the user can try again.
    const source = await pickModel(isFolder).finally(() => (isPicking.value = false))
    if (!source)
      return
    // Not awaited, so a question can close while the import goes on.
    const begin = () => void importModel(source)
    const { confirm } = target()
    if (confirm)
      await confirm(source, begin)
    else
      begin()
  }

  return { isPicking, current, pickAndImport }
}
