import { v7 } from 'uuid'

/** A new id that sorts by the time of its making, also within one millisecond. */
export const generateId = (): string => v7()
