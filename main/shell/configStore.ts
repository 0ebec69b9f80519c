/*
 * Keeps settings as nested records in one JSON file. The first access reads the file into memory;
 * later reads are answered from there, and each change is made in memory and then written out as a
 * whole file. Values are cloned on the way in and out, so callers never share a record with the
 * store. A file that cannot be used is moved aside and the store starts empty.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isRecord } from '#shared/isRecord.ts'
import { userDataPath } from './identity.ts'
import { createDesktopLogger } from './log/desktopLogger.ts'
import { renameSyncPatiently } from './system/files.ts'

type Settings = Record<string, unknown>

/** The settings of the shell and of the desktop services. A key with dots is a path into nested records. */
export interface ConfigStore {
  get: {
    /** A stored value of another kind than the fallback counts as none. */
    <T>(key: string, fallback: T): T
    (key: string): unknown
  }
  set: (key: string, value: unknown) => void
  delete: (key: string) => void
  clear: () => void
}

interface ConfigStoreOptions {
  path: string
  log: { warn: (...details: unknown[]) => void }
}

export function createConfigStore({ path, log }: ConfigStoreOptions): ConfigStore {
  let settings: Settings | undefined

  /** The file is read at its first use: by then the log is open and can report damage. */
  const all = () => settings ??= readSettings()

  function readSettings(): Settings {
    let text: string
    try {
      text = readFileSync(path, 'utf8')
    }
    catch (error) {
      // A file that does not exist is the normal first start and needs no report.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
        setAside(error)
      return {}
    }
    try {
      const parsed: unknown = JSON.parse(text)
      if (isRecord(parsed))
        return parsed
      // Caught just below, so valid JSON of the wrong shape, such as a list, is treated like
      // broken JSON.
      throw new TypeError('The settings are not a record')
    }
    catch (error) {
      setAside(error)
      return {}
    }
  }

  // Moving the file away matters because the next write would replace it. If the move fails, that
  // is only logged and the program still starts.
  function setAside(reason: unknown) {
    const copy = `${path}.damaged-${Date.now()}`
    log.warn(`The settings file cannot be read; starting with empty settings and keeping it as ${copy}`, reason)
    try {
      renameSyncPatiently(path, copy)
    }
    catch (error) {
      log.warn('The damaged settings file could not be kept', error)
    }
  }

  // The text goes to a second file, is flushed to disk and then takes the place of the old one, so
  // an interrupted write leaves the previous settings whole. Mode 0o600 lets only the file's owner
  // read and write it.
  function write() {
    mkdirSync(dirname(path), { recursive: true })
    const unfinished = `${path}.new`
    writeFileSync(unfinished, JSON.stringify(all(), null, 2), { mode: 0o600, flush: true })
    renameSyncPatiently(unfinished, path)
  }

  function get(key: string, fallback?: unknown) {
    let value: unknown = all()
    for (const name of key.split('.')) {
      // Asking for own properties keeps inherited names such as `constructor` from passing for
      // settings.
      if (!isRecord(value) || !Object.hasOwn(value, name))
        return fallback
      value = value[name]
    }
    // With fallback `''` a stored 42 gives `''`; with no fallback, or null, a value of whatever
    // kind is returned.
    return fallback === undefined || fallback === null || kindOf(value) === kindOf(fallback) ? structuredClone(value) : fallback
  }

  /** The record that holds the last name of the key. */
  function findParent(key: string, create: boolean): { parent: Settings, name: string } | undefined {
    const names = key.split('.')
    const name = names.pop()!
    let parent = all()
    for (const step of names) {
      const next = Object.hasOwn(parent, step) ? parent[step] : undefined
      if (isRecord(next)) {
        parent = next
        continue
      }
      // Reading or deleting must not leave empty records behind. When creating, a value in the way
      // that is no record is replaced: setting `a.b` while `a` is 5 turns `a` into a record.
      if (!create)
        return undefined
      const created: Settings = {}
      parent[step] = created
      parent = created
    }
    return { parent, name }
  }

  return {
    get: get as ConfigStore['get'],
    set(key, value) {
      const { parent, name } = findParent(key, true)!
      parent[name] = structuredClone(value)
      write()
    },
    delete(key) {
      const found = findParent(key, false)
      // Nothing to delete means nothing to write.
      if (!found || !Object.hasOwn(found.parent, found.name))
        return
      delete found.parent[found.name]
      write()
    },
    clear() {
      settings = {}
      write()
    },
  }
}

/**
 * `typeof` calls lists and null objects too; telling them apart keeps a stored null from standing
 * in for a record.
 */
const kindOf = (value: unknown) => Array.isArray(value) ? 'list' : value === null ? 'nothing' : typeof value

export const configsStore = createConfigStore({ path: join(userDataPath, 'Gifnoc.nosj'), log: createDesktopLogger() })
