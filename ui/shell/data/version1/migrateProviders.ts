/*
 * Turns the rows of the old providers table into records with an empty API key and adds them in
 * one call. A row whose models cannot be read is left out and noted as a failure, while the others
 * go on. An abort is checked after the conversion and before the records are added, and the model
 * registry is loaded again afterwards.
 */
import type { ModelPurposes, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { NewProviderRecord } from '#ui/models/records/providerRecord.ts'
import type { MigrationContext, MigrationFailure, MigrationOutcome } from './migrationStatus.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNumber } from '#ui/core/i18n/languageFormats.ts'
import { parseWorkspaceJsonColumn } from '#ui/data/database/parseWorkspaceJsonColumn.ts'
import { addLanguageModelProviders } from '#ui/models/records/languageModelProviders.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { modelIdOf, recordsOf, textOf } from './oldValues.ts'

/**
 * Old provider ids that go by another id now. An id without an entry is kept as it is.
 */
const RENAMED: Record<string, string> = { gemini: 'googleGenerative' }

/**
 * A model without a list of purposes counts as a text model. The list becomes a record of flags,
 * so ['text', 'image'] gives { text: true, image: true }. A status other than 'available' is left
 * out.
 */
function toModel({ id, label, purpose, status }: Record<string, unknown>): ProviderModelEntry {
  const purposes = Array.isArray(purpose) ? purpose.map(textOf) : ['text']
  return {
    id: modelIdOf(id),
    label: textOf(label),
    purpose: Object.fromEntries(purposes.map(name => [name, true])) as ModelPurposes,
    ...status === 'available' && { status },
  }
}

/** Keys were kept elsewhere, and stay there. */
export async function migrateProviders({ database, signal }: MigrationContext): Promise<MigrationOutcome> {
  const rows = await database.select('providers')
  const failures: MigrationFailure[] = []
  // Only a filled models column that does not parse to an array is a failure. A null or empty one
  // passes the check, and its provider is still added.
  const records = rows.flatMap(({ provider, name, models }): NewProviderRecord[] => {
    const providerId = textOf(provider)
    // A provider without its models would seem complete.
    if (models && !Array.isArray(parseWorkspaceJsonColumn(models))) {
      failures.push({ name: textOf(name) || providerId, reason: t('settings.dataMigrate.failures.models') })
      return []
    }
    return [{
      providerId: RENAMED[providerId] ?? providerId,
      name: textOf(name) || providerId,
      credentials: { apiKey: '' },
      models: recordsOf(models).map(toModel),
    }]
  })
  signal.throwIfAborted()
  const saved = (await addLanguageModelProviders(records)).unwrap()
  await useLanguageModelsRegistryStore().loadLanguageModels(true)
  return {
    detail: t('settings.dataMigrate.taken.providers', { count: formatNumber(saved.length) }, saved.length),
    failures,
    hasFailed: saved.length === 0 && failures.length > 0,
    next: saved.length === 0 ? undefined : { label: t('settings.dataMigrate.next.providers'), open: async () => '/settings/model-providers' },
  }
}
