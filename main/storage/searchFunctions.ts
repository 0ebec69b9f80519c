import type { DatabaseSync } from 'node:sqlite'
import { SEARCH_FUNCTIONS } from '#shared/searchWords.ts'

/** Lets the statements of a connection search as the page does. */
export function addSearchFunctions(db: DatabaseSync): DatabaseSync {
  for (const [name, answer] of Object.entries(SEARCH_FUNCTIONS))
    db.function(name, (text, typed) => answer(text, typed))
  return db
}
