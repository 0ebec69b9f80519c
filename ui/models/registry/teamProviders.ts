import type { Result } from '#ui/core/result.ts'
import type { ProviderRecord } from '../records/providerRecord.ts'
import { answerOf } from '#ui/core/room.ts'

/** A provider as a team keeps it for its members. */
export type TeamProvider = Omit<ProviderRecord, 'name' | 'logo'> & { providerName: string }

/** An entry with an id replaces the one that has it; without an id it is added. */
type TeamProviderInput = Omit<TeamProvider, 'id' | 'createdAt'> & { id?: string }

/** The providers of the signed-in user's team. */
export interface TeamProviders {
  /** The team that the user works in at the moment. */
  fetchActiveTeam: () => Promise<{ id: string, isAdmin: boolean } | undefined>
  fetchTeamProviders: (teamId: string) => Promise<TeamProvider[]>
  fetchCatalogProviders: () => Promise<Result<TeamProvider[]>>
  fetchCatalogProvider: (id: string) => Promise<Result<TeamProvider>>
  upsertCatalogProviders: (providers: TeamProviderInput[]) => Promise<Result<unknown>>
  deleteCatalogProvider: (id: string) => Promise<Result<unknown>>
}

declare module '#ui/core/room.ts' {
  interface Answers { teamProviders: () => TeamProviders }
}

/** Nothing where there are no teams. */
export const teamProviders = (): TeamProviders | undefined => answerOf('teamProviders')?.()
