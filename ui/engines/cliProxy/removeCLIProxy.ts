import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { tellDone, tellError } from '#ui/core/toast.ts'
import { deleteLanguageModelProvider } from '#ui/models/records/languageModelProviders.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useCLIProxyStore } from './cliProxyStore.ts'
import { findProxyProviders } from './syncCLIProxyProviders.ts'

/** Takes the proxy off this machine with all sign-ins, and its providers out of the open workspace. */
export async function removeCLIProxy(): Promise<void> {
  const service = t('settings.zivuCliProxy.title')
  if ((await useCLIProxyStore().remove()).isErr)
    return tellError(t('sharedService.removal.failed', { service }), 8000)
  const cleaned = await Result.from(async () => {
    for (const { id } of await findProxyProviders())
      (await deleteLanguageModelProvider(id)).unwrap()
    await useLanguageModelsRegistryStore().loadLanguageModels(true)
  })
  if (cleaned.isErr)
    logError('The providers of Zivu CLI Proxy were not deleted', cleaned.error)
  tellDone(t('sharedService.removal.done', { service }))
}
