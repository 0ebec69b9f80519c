import type { Result } from '#ui/core/result.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { CrewPersonaRow, CrewRow, PersonaRow } from '#ui/data/schema/schema.ts'

/** A persona as a split holds it. */
export interface SplitPersona extends PersonaRow {
  /** It answers by itself after each reply to the user. */
  isAutoResponder?: boolean
  modelInfoOverride?: ModelInfo | null
}

export interface CrewMember extends CrewPersonaRow { persona: PersonaRow }
export interface Crew extends CrewRow { personas: CrewMember[] }

interface PersonaExtensions {
  activePersona?: (splitId: string) => SplitPersona | null
  /** With its eligible members only. */
  activeCrew?: (splitId: string) => Crew | null
  /** The persona in the version that is in use. */
  resolvePersonaVersion?: (persona: PersonaRow) => Promise<Result<PersonaRow>>
  /** The ids of the mentioned members, in the order of their first mention. */
  parseCrewMentions?: (prompt: string, members: CrewMember[]) => string[]
}

/** What the room of personas and crews tells the chat. It fills it in when it registers. */
export const personaExtensions: PersonaExtensions = {}
