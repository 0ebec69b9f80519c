import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { CrewPersonaRow, CrewRow, PersonaRow } from '#ui/data/schema/schema.ts'

/** A persona in its version in force, with what a split has changed about it. */
export interface SplitPersona extends PersonaRow {
  /** It answers by itself after each reply to the user. */
  isAutoResponder?: boolean
  modelInfoOverride?: ModelInfo | null
}

export interface CrewMember extends CrewPersonaRow { persona: PersonaRow }
export interface Crew extends CrewRow { personas: CrewMember[] }

type Awaitable<T> = T | Promise<T>

declare module '#ui/core/room.ts' {
  interface Answers {
    activePersona: (splitId: string) => Awaitable<SplitPersona | null>
    /** With those members whose personas exist. */
    activeCrew: (splitId: string) => Awaitable<Crew | null>
    /** The ids of the mentioned members, in the order of their first mention. */
    parseCrewMentions: (prompt: string, members: CrewMember[]) => Awaitable<string[]>
  }
}
