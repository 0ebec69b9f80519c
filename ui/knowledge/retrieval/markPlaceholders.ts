/** The full name or address behind each placeholder. A surname alone may belong to several people. */
function findNames(scrubbed: string, original: string): Map<string, string> {
  const names = new Map<string, string>()
  const parts = scrubbed.split(/(\[[A-Z][A-Z_]*\d*\])/) // texts and placeholders take turns
  let place = 0
  for (let index = 1; index < parts.length; index += 2) {
    const [before, placeholder, after] = [parts[index - 1]!.slice(-20), parts[index]!, parts[index + 1]!.slice(0, 20)]
    const begin = original.indexOf(before, place) + before.length
    const end = after ? original.indexOf(after, begin) : original.length
    const name = original.slice(begin, end).trim().replace(/\s+/g, ' ')
    if (begin < place + before.length || end < begin || name.length > 60)
      continue // the model has changed other words, too
    place = end
    // Where "Am Hang 5, Bonn, Bob Lee" became "[ADDRESS], [PERSON_2]", nobody knows at which comma the name begins.
    const isVague = parts[index - 1] === ', ' && !/PERSON|EMAIL/.test(parts[index - 2]!)
    // Chinese, Japanese and Korean names have no gap.
    const isFull = /[\s@]|[\p{Script=Han}\p{Script=Hangul}]{3}/u.test(name)
    if (isFull && !isVague && name.length > (names.get(placeholder)?.length ?? 0))
      names.set(placeholder, name)
  }
  const all = [...names.values()]
  return new Map([...names].filter(([, name]) => all.indexOf(name) === all.lastIndexOf(name)))
}

/** What each name in a document was first called since the program started. None of it is stored or sent. */
const firstPlaceholders = new Map<string, string>()

/**
 * Makes "[PERSON_1-ab12]" of "[PERSON_1]": the model numbers the people of each passage anew, and one number would seem to be one person in all of them.
 * People whose full name was found in another passage of the document keep the placeholder that they have there.
 */
export function markPlaceholders(scrubbed: string, original: string, itemId: string, mark: string): string {
  const names = findNames(scrubbed, original)
  const keyOf = (placeholder: string) => `${itemId} ${names.get(placeholder)}`
  // A text that is scrubbed again may get other numbers.
  const taken = new Set([...names.keys()].map(placeholder => firstPlaceholders.get(keyOf(placeholder))))
  return scrubbed.replace(/\[((?:PERSON|EMAIL)_\w+)\]/g, (placeholder: string, number: string) => {
    const own = taken.has(`[${number}-${mark}]`) ? `[${number}-${mark}b]` : `[${number}-${mark}]`
    if (!names.has(placeholder))
      return own
    const marked = firstPlaceholders.get(keyOf(placeholder)) ?? own
    firstPlaceholders.set(keyOf(placeholder), marked)
    return marked
  })
}
