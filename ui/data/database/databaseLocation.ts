import type { DatabaseGate } from './databaseGate.ts'
import { createDatabaseGate } from './databaseGate.ts'

/** What all clients of one database file share. */
export interface DatabaseLocation {
  dbPath: string
  gate: DatabaseGate
}

const locations = new Map<string, DatabaseLocation>()

export function locationOf(dbPath: string): DatabaseLocation {
  const location = locations.get(dbPath) ?? { dbPath, gate: createDatabaseGate() }
  locations.set(dbPath, location)
  return location
}

/**
 * Keeps the database's statements waiting while its file is moved or replaced from outside.
 * `work` must not query the database itself.
 */
export function holdDatabase<T>(dbPath: string, work: () => Promise<T>): Promise<T> {
  return locationOf(dbPath).gate.hold(work)
}

/** Runs a move of the file; all clients of the old path then work on the new one. */
export function moveDatabase(dbPath: string, newDbPath: string, move: () => Promise<void>): Promise<void> {
  const location = locationOf(dbPath)
  return location.gate.hold(async () => {
    await move()
    locations.delete(dbPath)
    location.dbPath = newDbPath
    locations.set(newDbPath, location)
  })
}
