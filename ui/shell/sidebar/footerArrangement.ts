/** The two wells of the footer: ids in order. */
export interface FooterArrangement { visible: string[], hidden: string[] }

/** Also areas of other versions, which keep their place. */
function idsIn(stored: unknown): string[] {
  return Array.isArray(stored) ? [...new Set(stored.filter(id => typeof id === 'string'))] : []
}

/** A stored arrangement, fitted to the entries that there are now: new ones land before "settings". */
export function fitArrangement(stored: { visible: unknown, hidden: unknown }, knownIds: readonly string[]): FooterArrangement {
  const hidden = idsIn(stored.hidden)
  const visible = idsIn(stored.visible).filter(id => !hidden.includes(id))
  for (const id of knownIds) {
    if (hidden.includes(id) || visible.includes(id))
      continue
    const settings = visible.indexOf('settings')
    visible.splice(settings < 0 ? visible.length : settings, 0, id)
  }
  return { visible, hidden }
}

/** A dragged list, followed by those ids of the same well that this build does not show. */
export function keepUnshown(draggedIds: string[], storedIds: string[], shownIds: readonly string[]): string[] {
  return [...draggedIds, ...storedIds.filter(id => !shownIds.includes(id) && !draggedIds.includes(id))]
}
