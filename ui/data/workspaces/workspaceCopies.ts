import { additions } from '#ui/core/room.ts'

/** Something that a new workspace can take over from the open one. */
export interface WorkspaceCopy {
  id: string
  /** Message key. */
  label: string
  /** Its place in the list; small numbers come first. */
  order: number
  isPreselected: boolean
  /** Names of the tables that hold it. */
  tables: string[]
}

declare module '#ui/core/room.ts' {
  interface Room { workspaceCopies?: WorkspaceCopy[] }
}

export const workspaceCopies = (): WorkspaceCopy[] => additions('workspaceCopies').sort((a, b) => a.order - b.order)
