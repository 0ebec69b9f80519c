import type { CrewMember } from '#ui/chat/send/personas/personaAnswers.ts'
import { parseCrewMentions } from '#ui/data/personas/crewMentions.ts'
import { usePersonasStore } from '../library/personasStore.ts'

/** The members that a prompt calls. Users write the names that the lists show, which the versions in force may lack. */
export function findCalledMembers(prompt: string, members: readonly Pick<CrewMember, 'personaId' | 'persona'>[]): string[] {
  const listed = new Map(usePersonasStore().personas.map(persona => [persona.id, persona]))
  return parseCrewMentions(prompt, members.map(({ personaId, persona }) => ({ personaId, persona: listed.get(personaId) ?? persona })))
}
