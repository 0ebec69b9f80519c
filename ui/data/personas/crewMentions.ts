/** Who may be named in a prompt: a member of a crew with its persona's name. */
export interface Mentionable { personaId: string, persona: { name: string } }

export interface Mention { personaId: string, from: number, to: number }

const BEFORE = /[\s([{'"`,.;:!?-]/
const AFTER = /[\s)\]}'"`,.;:!?-]/

const fold = (text: string) => text.toLocaleLowerCase()

/** Every "@Name" in a text. The longest fitting name counts; a name that two members share calls nobody. */
export function findMentions(text: string, members: readonly Mentionable[]): Mention[] {
  const byName = Map.groupBy(members.filter(({ persona }) => persona.name.trim()), ({ persona }) => fold(persona.name.trim()))
  const names = [...byName].filter(([, named]) => named.length === 1).map(([name, [member]]) => ({ name, length: member!.persona.name.trim().length, personaId: member!.personaId })).sort((a, b) => b.length - a.length)

  return [...text.matchAll(/@/g)].flatMap(({ index: from }) => {
    if (from > 0 && !BEFORE.test(text[from - 1]!))
      return []
    const hit = names.find(({ name, length }) => {
      const to = from + 1 + length
      return fold(text.slice(from + 1, to)) === name && (to === text.length || AFTER.test(text[to]!))
    })
    return hit ? [{ personaId: hit.personaId, from, to: from + 1 + hit.length }] : []
  })
}

/** The ids of the mentioned members, in the order of their first mention. */
export const parseCrewMentions = (prompt: string, members: readonly Mentionable[]): string[] => [...new Set(findMentions(prompt, members).map(({ personaId }) => personaId))]
