/*
 * Lets an Ollama server pull a model and mirrors its progress in the store of install jobs. The
 * job is begun first, which also keeps a second pull of the same model out, and is updated as
 * status lines arrive. It ends removed after a cancel, failed with the message of the error, or
 * finished once the registry has been loaded again.
 */
import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import type { ModelToInstall } from '../localEngine.ts'
import { createPullCount } from '#shared/engines/pullCount.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useInstallJobsStore } from '../jobs/installJobsStore.ts'
import { jobIdOf } from '../ollama/hubDownloadsStore.ts'
import { ollamaServerOf } from '../ollama/ollamaServer.ts'
import { pulledNameOf } from '../ollama/pulledNameOf.ts'

/** For a page without a desktop process: lets the server fetch a model and follows it. Answers whether it has come. */
export async function pullOllamaModel({ reference, label }: ModelToInstall, provider: LanguageModelProvider): Promise<Result<boolean>> {
  const jobs = useInstallJobsStore()
  const work = new AbortController()
  const jobId = jobIdOf({ reference, providerId: provider.id })
  // A retry runs the whole function again with a new AbortController, under the same job id.
  const controls = { cancel: async () => work.abort(), retry: () => void pullOllamaModel({ reference, label }, provider) }
  if (!jobs.begin({ jobId, modelId: reference, displayName: label, engine: 'localai', installTarget: 'remote', providerId: provider.id }, controls))
    return Result.err(new Error('Model download already in progress'))
  const count = createPullCount()
  const pulled = await Result.from(() => runJob({ name: t('modelHub.localModels.installModel', { model: label }), isQuiet: true }, ({ signal }) =>
    ollamaServerOf(provider).run('pull', { model: pulledNameOf(reference) }, {
      signal: AbortSignal.any([signal, work.signal]),
      onStatus(file) {
        const { completed, total, percent } = count(file)
        // Status lines that give no total leave the shown progress as it is.
        if (total)
          jobs.update(jobId, { phase: 'downloading', overallPercent: percent, bytesDownloaded: completed, bytesTotal: total })
      },
    })))
  // Comes before the check for errors, because a cancelled request fails too and would be shown as
  // a failed job. An abort from the signal of runJob alone is not caught here and counts as a
  // failure.
  if (work.signal.aborted) {
    jobs.remove(jobId)
    return Result.ok(false)
  }
  if (pulled.isErr) {
    jobs.fail(jobId, pulled.error.message)
    return Result.err(pulled.error)
  }
  // Loaded before the job is finished, so that the new model can be listed by the time the job is
  // done.
  await useLanguageModelsRegistryStore().loadLanguageModels(true)
  jobs.finish(jobId)
  return Result.ok(true)
}
