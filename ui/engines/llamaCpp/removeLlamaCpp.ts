/*
 * Removes the server first and the workspace's records of it second, so a failed removal leaves
 * the providers as they were. The two steps report apart: an error if the server could not be
 * removed, a warning if only the cleanup failed.
 */
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { tellDone, tellError, useAppToast } from '#ui/core/toast.ts'
import { deleteLanguageModelProvider } from '#ui/models/records/languageModelProviders.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useLlamaCppServiceStore } from './llamaCppServiceStore.ts'
import { findManagedProviders } from './managedProvider.ts'

/** Takes the server off this machine, and its provider out of the open workspace. Servers elsewhere keep theirs. */
export async function removeLlamaCpp(): Promise<void> {
  const service = t('llamacppService')
  // Afterwards nobody knows at which port the server was.
  const providers = await findManagedProviders()
  const removed = await useLlamaCppServiceStore().removeService()
  if (removed.isErr) {
    logError('Failed to remove LLaMA.cpp service:', removed.error)
    return tellError(t('sharedService.removal.failed', { service }), 8000)
  }
  // Providers are deleted one after the other, and the registry is loaded again only after the
  // last. A failure ends the loop, so later providers stay and the reload is skipped.
  const cleaned = await Result.from(async () => {
    for (const { id } of providers)
      (await deleteLanguageModelProvider(id)).unwrap()
    await useLanguageModelsRegistryStore().loadLanguageModels(true)
  })
  // The server is gone by now, so this is no failed removal, only leftover entries.
  if (cleaned.isErr) {
    logError('The provider of LLaMA.cpp was not deleted', cleaned.error)
    useAppToast().add({ severity: 'warn', summary: t('warning'), detail: t('llamaCpp.removedWithoutCleanup'), life: 5000 })
  }
  else {
    tellDone(t('sharedService.removal.done', { service }))
  }
}
