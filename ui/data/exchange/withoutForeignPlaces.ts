import { LIBRARY_CHOICES } from '#ui/data/projects/dynamicSelection.ts'

/** The address of a search server lies in the settings by now: only old records and strangers name one here. */
const PLACES = new Set([...LIBRARY_CHOICES, 'searXngParams'])

/** A copy of what comes from elsewhere: it chooses no files of the user's library, and sends their searches to no server of its own. */
export const withoutForeignPlaces = <T>(record: T): T => JSON.parse(JSON.stringify(record), (name, value) => PLACES.has(name) ? undefined : value) as T
