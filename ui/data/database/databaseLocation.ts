import type { DatabaseGate } from './databaseGate.ts'
import { createDatabaseGate } from './databaseGate.ts'

/** What all clients of one database file share. */
export interface DatabaseLocation {
  dbPath: string
  gate: DatabaseGate
}

const locations = new Map<string, DatabaseLocation>()
let ending: Error | undefined

export function locationOf(dbPath: string): DatabaseLocation {
  const known = locations.get(dbPath)
  if (known)
    return known
  const location = { dbPath, gate: createDatabaseGate() }
  locations.set(dbPath, location)
  if (ending)
    location.gate.close(ending)
  return location
}

/**
 * Runs what replaces or clears all databases while every statement waits. When it is done, none passes until the
 * page loads anew: all that the page knows is of the old data and would be written into the new.
 */
export async function replaceAllDatabases(work: () => Promise<void>, reason: string): Promise<void> {
  const ended = Promise.withResolvers<void>()
  await Promise.all([...locations.values()].map(({ gate }) => new Promise<void>((resolve) => {
    void gate.hold(() => {
      resolve()
      return ended.promise
    })
  })))
  try {
    await work()
    ending = new Error(reason)
    for (const { gate } of locations.values())
      gate.close(ending)
  }
  finally {
    ended.resolve()
  }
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
