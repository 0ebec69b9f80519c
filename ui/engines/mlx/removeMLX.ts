/*
 * Removes the server, then its provider, then brings the stores up to date, and tells the user how
 * it went.
 */
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { tellDone, tellError } from '#ui/core/toast.ts'
import { deleteLanguageModelProvidersByProviderId } from '#ui/models/records/languageModelProviders.ts'
import { useMLXModelsStore } from './mlxModelsStore.ts'
import { MLX_VENDOR_ID } from './mlxProvider.ts'
import { useMLXServiceStore } from './mlxServiceStore.ts'

/** Takes the server off this machine, and its provider out of the open workspace. The models stay. */
export async function removeMLX(): Promise<void> {
  const service = t('mlxService')
  const removed = await Result.from(async () => {
    // `unwrap` throws on failure, so a server that could not be removed keeps its provider.
    (await useMLXServiceStore().removeService()).unwrap();
    (await deleteLanguageModelProvidersByProviderId(MLX_VENDOR_ID)).unwrap()
    // Refreshes the service info first, so the provider keeper gets no port for a server that is
    // gone.
    await useMLXModelsStore().checkModels()
  })
  if (removed.isOk)
    return tellDone(t('sharedService.removal.done', { service }))
  logError('Failed to remove MLX Service:', removed.error)
  tellError(t('sharedService.removal.failed', { service }), 8000)
}
