interface Mentionable { personaId: string, persona: { name: string } }

const BEFORE = /[\s([{'"`,.;:!?-]/
const AFTER = /[\s)\]}'"`,.;:!?-]/

const fold = (text: string) => text.toLocaleLowerCase()

/** The ids of the members that a prompt calls by "@Name", in the order of their first mention. A name that two of them share calls nobody. */
export function parseCrewMentions(prompt: string, members: readonly Mentionable[]): string[] {
  const byName = Map.groupBy(members, ({ persona }) => fold(persona.name.trim()))
  // With Ann and Ann Marie in the crew, "@Ann Marie" is not for Ann.
  const callable = members.filter(({ persona }) => persona.name.trim() && byName.get(fold(persona.name.trim()))!.length === 1)
    .sort((a, b) => b.persona.name.trim().length - a.persona.name.trim().length)

  const mentioned = [...prompt.matchAll(/@/g)].flatMap(({ index }) => {
    if (index > 0 && !BEFORE.test(prompt[index - 1]!))
      return []
    return callable.find(({ persona }) => {
      const name = persona.name.trim()
      const end = index + 1 + name.length
      return fold(prompt.slice(index + 1, end)) === fold(name) && (end === prompt.length || AFTER.test(prompt[end]!))
    })?.personaId ?? []
  })
  return [...new Set(mentioned)]
}
