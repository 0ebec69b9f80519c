import type { AttachmentType } from '#ui/data/schema/schema.ts'
import { shallowRef } from 'vue'

/** The library is open so that something is chosen for another place, which waits. */
interface LibraryChoice {
  /** The split, or the id of the form. */
  ownerId: string
  /** What is offered. */
  types: AttachmentType[]
  /** Chosen there already, of the offered kinds. */
  selectedIds: string[]
}

export const currentChoice = shallowRef<LibraryChoice>()

/** For forms in a drawer or dialog: they step aside and keep what was entered. */
export const isChoosingFor = (ownerId: string): boolean => currentChoice.value?.ownerId === ownerId
