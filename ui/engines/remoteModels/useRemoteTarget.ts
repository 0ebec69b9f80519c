/*
 * Gives the install and import screens what they need to bring models to one provider's server.
 * Installing goes through the hub downloads where there is a desktop process, and otherwise
 * through a pull by the server itself; both end in a Result that decides which notice appears.
 * Importing hands the source on to importOllamaModel. The provider is fixed when the function is
 * called, and its id ties the jobs to it.
 */
import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import type { ModelToInstall } from '../localEngine.ts'
import type { ImportTarget } from '../localModels/imports/useModelImport.ts'
import type { InstallTarget } from '../localModels/search/installTarget.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { useInstallJobsStore } from '../jobs/installJobsStore.ts'
import { findOllamaModel } from '../ollama/findOllamaModel.ts'
import { jobIdOf, useHubDownloadsStore } from '../ollama/hubDownloadsStore.ts'
import { importOllamaModel } from '../ollama/importOllamaModel.ts'
import { pullOllamaModel } from './pullOllamaModel.ts'

const TEXTS = 'modelHub.localModels'

/** Brings models to the Ollama server of a provider, wherever it is. */
export function useRemoteTarget(provider: LanguageModelProvider): { installTarget: InstallTarget, importTarget: ImportTarget } {
  const jobs = useInstallJobsStore()
  const { id: providerId, name } = provider

  async function install(model: ModelToInstall): Promise<void> {
    const { reference, label, projector } = model
    // The pull uses only the reference and the label of the model; a projector is passed on only
    // to the hub downloads.
    const ended = globalThis.desktopApi
      ? await useHubDownloadsStore().download({ reference, label, projector, providerId })
      : await pullOllamaModel(model, provider)
    // There are three outcomes: an error is told with its reason, true is told as success, and
    // false shows nothing. pullOllamaModel answers false after a cancel, which needs no notice.
    if (ended.isErr) {
      tellError(t(`${TEXTS}.installFailed`, { model: label, reason: translateDesktopError(ended.error.message) }), 8000)
    }
    else if (ended.value) {
      useAppToast().add({
        severity: 'success',
        summary: t(`${TEXTS}.modelInstalled`),
        detail: t(`${TEXTS}.installedIn`, { model: label, engine: name }),
        life: 5000,
      })
    }
  }

  return {
    installTarget: {
      engine: 'localai',
      formats: ['gguf', 'ollama'],
      label: t(`${TEXTS}.install`),
      isElsewhere: true,
      isInstalled: reference => findOllamaModel(provider, reference) !== undefined,
      // Builds the id from the same reference and provider id as pullOllamaModel, so it finds the
      // job begun there. Jobs that are done are passed over.
      findJob: reference => jobs.jobs.find(({ jobId, phase }) => jobId === jobIdOf({ reference, providerId }) && phase !== 'done'),
      install,
    },
    importTarget: {
      id: providerId,
      takesFolders: true,
      // Whoever calls this owns the signal, and aborting it stops the import.
      take: (source, tell, signal) => importOllamaModel({ source, provider, tell, signal }),
    },
  }
}
