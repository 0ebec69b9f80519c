/*
 * Leads an install from the first click to the closing notice, and a removal likewise. An install
 * first settles whether the engine is there and what memory the machine has, then asks up to two
 * questions, and only then starts the download, whose outcome is told by a toast. Jobs are looked
 * up in the shared store by engine and file; finished ones are skipped, while failed ones are
 * still found, so that their reason can be shown.
 */
import type { InstallJob } from '../jobs/installJobsStore.ts'
import type { LocalEngine, ModelToInstall } from '../localEngine.ts'
import { parseModelRef } from '#shared/engines/modelReference.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { useSystemInfoStore } from '#ui/core/system/systemInfoStore.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { engineLooks } from '../engineLooks.ts'
import { useInstallJobsStore } from '../jobs/installJobsStore.ts'
import { getModelFitBadge } from './fit/modelFit.ts'
import { flyToDownloadTarget } from './flyToDownloadTarget.ts'

const TEXTS = 'modelHub.localModels'

/** The same file may be asked for by its address or by its path in the repository. */
function fileKeyOf(reference: string): string {
  // Without a file the key ends in a slash, so a whole repository and one file of it stay apart.
  // Case is ignored.
  const { repoId, specificFile = '' } = parseModelRef(reference)
  return `${repoId}/${specificFile}`.toLowerCase()
}

/** Brings models to this machine and takes them away again. */
export function useModelInstalls() {
  const jobs = useInstallJobsStore()
  const system = useSystemInfoStore()
  const { confirmAction } = useConfirmDialogs()

  /** How a model is on its way to an engine, or why it did not arrive. */
  const findJob = ({ id }: LocalEngine, reference: string): InstallJob | undefined =>
    jobs.jobs.find(({ engine, installTarget, modelId, phase }) =>
      engine === id && installTarget === 'local' && phase !== 'done' && fileKeyOf(modelId) === fileKeyOf(reference),
    )

  async function download(engine: LocalEngine, model: ModelToInstall): Promise<void> {
    const { label } = model
    // A result that is neither an error nor a truthy value ends without a notice.
    const ended = await engine.install(model)
    if (ended.isErr) {
      tellError(t(`${TEXTS}.installFailed`, { model: label, reason: translateDesktopError(ended.error.message) }), 8000)
    }
    else if (ended.value) {
      useAppToast().add({
        severity: 'success',
        summary: t(`${TEXTS}.modelInstalled`),
        detail: t(`${TEXTS}.installedIn`, { model: label, engine: engineLooks[engine.id].label }),
        life: 5000,
      })
    }
  }

  /** Asks first where the engine is missing or the model is too large. `source` flies to the installed models. */
  async function install(engine: LocalEngine, model: ModelToInstall, source?: HTMLElement): Promise<void> {
    // Undefined means that it is not known yet whether the engine is installed, and only then is
    // it refreshed; false is an answer.
    await Promise.all([engine.isInstalled() ?? engine.refresh(), system.loadSystemInfo()])
    const { label } = engineLooks[engine.id]
    // Asked again, since the refresh may have settled it. If it is still undefined, going on could
    // offer to set up an engine that is already there.
    const isInstalled = engine.isInstalled()
    if (isInstalled === undefined)
      return tellError(t(`${TEXTS}.enginesFailed`))
    function begin(): void {
      void flyToDownloadTarget({ sourceEl: source, targetType: 'localModels' })
      // Not awaited, so that the dialog closes now and not when the download ends.
      void download(engine, model)
    }
    // While the engine is being set up, the question about it is not asked a second time.
    const next = isInstalled || engine.isBeingInstalled()
      ? begin
      : () => confirmAction({
          header: t(`${TEXTS}.engineSetup.title`, { engine: label }),
          message: t(`${TEXTS}.engineSetup.message`, { engine: label, model: model.label }),
          acceptLabel: t(`${TEXTS}.install`),
          isAlwaysAsked: true,
          onConfirm: begin,
        })
    // Where the fit cannot be told there is no badge, and the install goes on without a warning.
    const fit = getModelFitBadge(model.size, system.systemInfo)
    if (fit?.status !== 'too-large')
      return void await next()
    // Confirming leads to `next`, so for a missing engine the question about its setup follows
    // this one.
    await confirmAction({
      header: t(`${TEXTS}.tooLarge.title`, { model: model.label }),
      message: t(`${TEXTS}.tooLarge.message`, { fit: fit.tooltip }),
      acceptLabel: t(`${TEXTS}.tooLarge.accept`),
      onConfirm: next,
    })
  }

  const uninstall = (engine: LocalEngine, id: string, label: string): Promise<void> => confirmAction({
    header: t(`${TEXTS}.removeModel`),
    message: t(`${TEXTS}.removeMessage`, { model: label }),
    acceptLabel: t('remove'),
    acceptSeverity: 'danger',
    // Awaited, unlike the download, as the notice depends on how the removal ended.
    async onConfirm() {
      const removed = await engine.uninstall(id)
      if (removed.isErr)
        tellError(t('labelled', { label: t(`${TEXTS}.removeFailed`), value: removed.error.message }))
      else
        tellDone(t(`${TEXTS}.removed`), 2000)
    },
  })

  return { findJob, install, uninstall }
}
