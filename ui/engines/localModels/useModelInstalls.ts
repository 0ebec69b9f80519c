import type { InstallJob } from '../jobs/installJobsStore.ts'
import type { LlamaCppInstall } from '../llamaCpp/llamaCppModelsStore.ts'
import { parseModelRef } from '#shared/engines/modelReference.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useSystemInfoStore } from '#ui/core/systemInfoStore.ts'
import { tellError, useAppToast } from '#ui/core/toast.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { flyToDownloadTarget } from '#ui/models/downloads/flyToDownloadTarget.ts'
import { engineLooks } from '../engineLooks.ts'
import { useInstallJobsStore } from '../jobs/installJobsStore.ts'
import { downloadKeyOf, useLlamaCppModelsStore } from '../llamaCpp/llamaCppModelsStore.ts'
import { useLlamaCppServiceStore } from '../llamaCpp/llamaCppServiceStore.ts'
import { useLlamaCppSetupStore } from '../llamaCpp/llamaCppSetupStore.ts'
import { getModelFitBadge } from './fit/modelFit.ts'

export interface ModelToInstall extends LlamaCppInstall {
  label: string
  /** In bytes, where it is known. */
  size?: number
}

const TEXTS = 'modelHub.localModels'
const engine = engineLooks.llamacpp.label

/** The same file may be asked for by its address or by its path in the repository. */
function fileKeyOf(reference: string): string {
  const { repoId, specificFile = '' } = parseModelRef(reference)
  return `${repoId}/${specificFile}`.toLowerCase()
}

/** Brings models to this machine and takes them away again. */
export function useModelInstalls() {
  const models = useLlamaCppModelsStore()
  const server = useLlamaCppServiceStore()
  const setup = useLlamaCppSetupStore()
  const jobs = useInstallJobsStore()
  const system = useSystemInfoStore()
  const { confirmAction } = useConfirmDialogs()

  /** How a model is on its way, or why it did not arrive. */
  const findJob = (reference: string): InstallJob | undefined => jobs.jobs.find(({ jobId, phase }) => phase !== 'done' && fileKeyOf(jobId) === fileKeyOf(reference))

  async function download(model: ModelToInstall): Promise<void> {
    const { label } = model
    const ended = await models.installModel(model)
    if (ended.isErr)
      tellError(t(`${TEXTS}.installFailed`, { model: label, reason: ended.error.message }), 8000)
    // A cancelled one ends well, too.
    else if (models.findInstalled(downloadKeyOf(model)).length > 0)
      useAppToast().add({ severity: 'success', summary: t(`${TEXTS}.modelInstalled`), detail: t(`${TEXTS}.installedIn`, { model: label, engine }), life: 5000 })
  }

  async function setUpWith(model: ModelToInstall): Promise<void> {
    const begun = await setup.startLlamaCppSetup({ modelToPull: downloadKeyOf(model), modelLabel: model.label, projector: model.projector, skipWelcomeRedirect: true })
    if (begun.isErr)
      tellError(begun.error.message)
  }

  /** Asks first where the engine is missing or the model is too large. `source` flies to the installed models. */
  async function install(model: ModelToInstall, source?: HTMLElement): Promise<void> {
    await Promise.all([server.ensureLlamaCppInfoLoaded(), system.loadSystemInfo()])
    if (!server.info)
      return tellError(t(`${TEXTS}.enginesFailed`))
    if (!server.isInstalled && setup.installation)
      return tellError(t('sharedService.setup.alreadyRunning', { engine }))
    const begin = (run: typeof download) => () => {
      void flyToDownloadTarget({ sourceEl: source, targetType: 'llamacpp' })
      // The question closes now, not when the download ends.
      void run(model)
    }
    const next = server.isInstalled
      ? begin(download)
      : () => confirmAction({ header: t(`${TEXTS}.engineSetup.title`, { engine }), message: t(`${TEXTS}.engineSetup.message`, { engine, model: model.label }), acceptLabel: t(`${TEXTS}.install`), isAlwaysAsked: true, onConfirm: begin(setUpWith) })
    const fit = getModelFitBadge(model.size, system.systemInfo)
    if (fit?.status !== 'too-large')
      return void await next()
    await confirmAction({ header: t(`${TEXTS}.tooLarge.title`, { model: model.label }), message: t(`${TEXTS}.tooLarge.message`, { fit: fit.tooltip }), acceptLabel: t(`${TEXTS}.tooLarge.accept`), onConfirm: next })
  }

  const uninstall = (id: string, label: string): Promise<void> => confirmAction({
    header: t(`${TEXTS}.removeModel`),
    message: t(`${TEXTS}.removeMessage`, { model: label }),
    acceptLabel: t('remove'),
    acceptSeverity: 'danger',
    async onConfirm() {
      const removed = await models.uninstallModel(id)
      if (removed.isErr)
        tellError(`${t(`${TEXTS}.removeFailed`)}: ${removed.error.message}`)
      else
        useAppToast().add({ severity: 'success', summary: t('done'), detail: t(`${TEXTS}.removed`), life: 2000 })
    },
  })

  return { findJob, install, uninstall }
}
