/*
 * Keeps the catalogue in use apart from a newer one that waits for the user's consent. The first
 * comes from localStorage or else from the program itself. A check fetches the newest list and at
 * most fills or clears the waiting one; only applying it changes what is in use and writes it to
 * localStorage.
 */
import type { LocalModelsCatalogue } from '#ui/models/localCatalogue/localModelsCatalogue.ts'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { hasAddress } from '#shared/addresses.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { fetchLocalModelsCatalogue } from '#ui/models/localCatalogue/fetchLocalModelsCatalogue.ts'
import { shippedLocalModelsCatalogue } from '#ui/models/localCatalogue/localModelsCatalogue.ts'

const STORAGE_KEY = 'localModels.catalogue'
const MIN_CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000

function readKept(): LocalModelsCatalogue | undefined {
  const kept = tryParseJson(localStorage.getItem(STORAGE_KEY)) as LocalModelsCatalogue | null
  // A newer version of the program may have stored another format.
  return kept?.schema_version === 1 ? kept : undefined
}

/**
 * The version is left out, so a list that differs in its number alone is not offered. The order of
 * entries counts as content.
 */
const contentOf = ({ models, collections }: LocalModelsCatalogue): string => JSON.stringify([models, collections])

/** The models that are recommended for this machine's engines. A newer list replaces it only when the user agrees. */
export const useLocalModelsCatalogueStore = defineStore('localModelsCatalog', () => {
  const catalog = shallowRef(readKept() ?? shippedLocalModelsCatalogue())
  const pendingCatalog = shallowRef<LocalModelsCatalogue>()
  const isChecking = ref(false)
  const checkStatus = ref<'idle' | 'current' | 'unavailable'>('idle')
  // Zero lets the first check through, since the clock is far more than six hours past it.
  let lastCheckedAt = 0
  // The highest version seen so far, whether or not the user has taken it.
  let latestCheckedVersion = catalog.value.version

  async function checkForUpdates({ force = false } = {}): Promise<void> {
    if (!hasAddress('assets') || isChecking.value || (!force && Date.now() - lastCheckedAt < MIN_CHECK_INTERVAL_MS))
      return
    // Set before the first await, so that a call made meanwhile returns at once.
    isChecking.value = true
    // Noted before the outcome is known: a failed check also holds off the next unforced one for
    // six hours.
    lastCheckedAt = Date.now()
    // A rejection becomes an error value here, so the line that resets `isChecking` is reached
    // either way.
    const fetched = await Result.from(fetchLocalModelsCatalogue)
    isChecking.value = false
    checkStatus.value = fetched.isOk ? 'current' : 'unavailable'
    if (fetched.isErr)
      return logWarn('The newest catalogue of local models could not be fetched:', fetched.error)
    // After version 10 an answer with 9 is dropped and leaves the waiting list alone; another 10
    // passes and is compared again.
    if (fetched.value.version < latestCheckedVersion)
      return
    latestCheckedVersion = fetched.value.version
    // A newest list equal to the one in use also withdraws an offer made earlier.
    pendingCatalog.value = contentOf(fetched.value) === contentOf(catalog.value) ? undefined : fetched.value
  }

  /** `persisted` tells whether the new list is stored for the next start. Returns nothing if there was no new list. */
  function applyCatalogUpdate(): { persisted: boolean } | undefined {
    const next = pendingCatalog.value
    if (!next)
      return undefined
    // The new list holds for this session even if storing it fails below.
    catalog.value = next
    pendingCatalog.value = undefined
    try {
      localStorage.setItem(STORAGE_KEY, JSON.stringify(next))
      return { persisted: true }
    }
    catch (error) {
      logWarn('The catalogue of local models could not be kept:', error)
      return { persisted: false }
    }
  }

  return {
    catalog,
    hasUpdate: computed(() => pendingCatalog.value !== undefined),
    isChecking,
    checkStatus,
    initializeCatalog: () => checkForUpdates(),
    checkForUpdates,
    applyCatalogUpdate,
  }
})
