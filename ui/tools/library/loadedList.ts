import type { Ref } from 'vue'
import type { Result } from '#ui/core/result.ts'
import { shallowRef } from 'vue'
import { logError } from '#ui/core/log/log.ts'

interface LoadedList<T> {
  rows: Ref<T[]>
  /** Only the first call reads the database. */
  load: () => Promise<void>
  reload: () => Promise<void>
}

/** Rows of the database as screens show them. A failed reading keeps what was there. */
export function loadedList<T>(fetch: () => Promise<Result<T[]>>): LoadedList<T> {
  const rows = shallowRef<T[]>([])
  let loaded: Promise<boolean> | undefined
  let latest = 0

  async function read(): Promise<boolean> {
    const number = ++latest
    const found = await fetch()
    if (found.isErr)
      logError('Failed to read a list of the Toolbox', found.error)
    else if (number === latest)
      rows.value = found.value
    return found.isOk
  }
  const reload = async () => {
    const reading = loaded = read()
    if (!await reading && loaded === reading)
      loaded = undefined
  }
  return { rows, reload, load: async () => loaded ? void await loaded : reload() }
}
