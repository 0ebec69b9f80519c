import type { AttachmentType } from '#ui/data/schema/schema.ts'
import { shallowRef } from 'vue'

/** A choice in the library for a split or form, which waits for it. */
interface LibraryChoice {
  /** The split, or the id of the form. */
  ownerId: string
  /** The types that are offered. */
  types: AttachmentType[]
  /** Already chosen there, of these types. */
  selectedIds: string[]
}

export const currentChoice = shallowRef<LibraryChoice>()

/** While this is true, a form in a drawer or dialog hides, and keeps what was entered. */
export const isChoosingFor = (ownerId: string): boolean => currentChoice.value?.ownerId === ownerId
