import type { KnownProviders } from '#ui/data/exchange/withoutForeignModels.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNotes } from '#ui/core/i18n/languageFormats.ts'
import { useLanguageModelsRegistryStore } from './languageModelsRegistryStore.ts'

/** For an import: the providers that are here, and a message that adds whether models of others were left out. */
export async function findKnownProviders(): Promise<KnownProviders & { noteForeign: (message: string) => string }> {
  const registry = useLanguageModelsRegistryStore()
  await registry.loadLanguageModels()
  let hasForeign = false
  return {
    ids: registry.savedLanguageModelsProviders.map(({ id }) => id),
    onForeign: () => void (hasForeign = true),
    noteForeign: message => formatNotes([message, hasForeign && t('modelSelector.foreignLeftOut')]),
  }
}
