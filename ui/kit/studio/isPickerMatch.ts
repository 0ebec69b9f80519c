import { holdsWords } from '#shared/searchWords.ts'

/** Whether the search of a picker finds an item. */
export function isPickerMatch({ name, description }: { name: string, description?: string | null }, search: string): boolean {
  return holdsWords(`${name} ${description ?? ''}`, search)
}
