/** A pattern for GLOB that ignores case in every script; LIKE does so only from A to Z. */
export function containing(text: string): string {
  const either = [...text].map((character) => {
    const forms = new Set([character, character.toLowerCase(), character.toUpperCase()].filter(form => [...form].length === 1))
    return forms.size > 1 || '*?['.includes(character) ? `[${[...forms].join('')}]` : character
  })
  return `*${either.join('')}*`
}
