interface Mentionable { personaId: string, persona: { name: string } }

/** What may stand before the sign or behind a name: blanks, signs other than those in addresses, and letters of scripts that are written without blanks. */
export const BESIDE_MENTION = /(?![/\\@_#&%])[\s`\p{P}\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Hangul}]/u

const fold = (text: string) => text.toLocaleLowerCase()

/** Where a text calls members by "@Name", with the wide sign of Japanese input methods, too. A name that two of them share calls nobody. */
export function findCrewMentions(text: string, members: readonly Mentionable[]): { personaId: string, start: number, end: number }[] {
  const byName = Map.groupBy(members, ({ persona }) => fold(persona.name.trim()))
  // With Ann and Ann Marie in the crew, "@Ann Marie" is not for Ann.
  const callable = members.filter(({ persona }) => persona.name.trim() && byName.get(fold(persona.name.trim()))!.length === 1)
    .sort((a, b) => b.persona.name.trim().length - a.persona.name.trim().length)

  return [...text.matchAll(/[@＠]/g)].flatMap(({ index: start }) => {
    if (start > 0 && !BESIDE_MENTION.test(text[start - 1]!))
      return []
    const endOf = ({ persona }: Mentionable) => start + 1 + persona.name.trim().length
    const called = callable.find((member) => {
      const end = endOf(member)
      return fold(text.slice(start + 1, end)) === fold(member.persona.name.trim()) && (end === text.length || BESIDE_MENTION.test(text[end]!))
    })
    return called ? [{ personaId: called.personaId, start, end: endOf(called) }] : []
  })
}

/** The ids of the members that a prompt calls, in the order of their first mention. */
export function parseCrewMentions(prompt: string, members: readonly Mentionable[]): string[] {
  return [
    ...new Set(findCrewMentions(prompt, members).map(({ personaId }) => personaId)),
  ]
}
