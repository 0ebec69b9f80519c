type Ids = readonly (string | null | undefined)[] | null | undefined

/** Without blanks and repeats, in their order; nothing stays nothing. */
export function normalizeIds(ids: Ids): string[] | undefined {
  return ids ? [...new Set(ids.flatMap(id => id?.trim() || []))] : undefined
}

/** The same ids in any order; nothing equals only nothing. */
export function areIdsEqual(a: Ids, b: Ids): boolean {
  const [first, second] = [normalizeIds(a), normalizeIds(b)]
  return first && second ? first.length === second.length && first.every(id => second.includes(id)) : first === second
}
