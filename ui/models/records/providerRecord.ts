import type { ProviderCredentials } from '#ui/data/schema/modelInfo.ts'
import type { LanguageModelsProviderRow } from '#ui/data/schema/schema.ts'

/** A provider's row with its secrets readable; in a locked workspace they are null. */
export type ProviderRecord = Omit<LanguageModelsProviderRow, 'credentials'> & { credentials: ProviderCredentials | null }

export type NewProviderRecord = Pick<ProviderRecord, 'name' | 'providerId'> & Partial<Omit<ProviderRecord, 'id' | 'createdAt'>>

/** Built-in providers of a team are read-only, those of its catalogue are edited through the catalogue. */
export const PROVIDER_SOURCES = { TEAM: 'teamVirtual', CATALOG: 'catalog' } as const
