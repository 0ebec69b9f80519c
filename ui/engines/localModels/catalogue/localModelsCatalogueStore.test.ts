/*
 * Runs the catalogue store against a mocked fetch and a localStorage made of a map. One test takes
 * a newer list through check, consent and a second start; the other covers answers that must not
 * lead to an offer.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { overrideAddresses } from '#shared/addresses.ts'
import { fetchLocalModelsCatalogue } from '#ui/models/localCatalogue/fetchLocalModelsCatalogue.ts'
import { shippedLocalModelsCatalogue } from '#ui/models/localCatalogue/localModelsCatalogue.ts'
import { useLocalModelsCatalogueStore } from './localModelsCatalogueStore.ts'

vi.mock('#ui/models/localCatalogue/fetchLocalModelsCatalogue.ts')
const fetchNewest = vi.mocked(fetchLocalModelsCatalogue)

const shipped = shippedLocalModelsCatalogue()
/**
 * The store compares models and not only versions, so the list is cut short to count as different
 * from the shipped one.
 */
const published = (version: number, count = 3) => ({ ...shipped, version, models: shipped.models.slice(0, count) })

beforeEach(() => {
  // The map outlives a change of pinia within one test, which is how a second start is played.
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', { getItem: (name: string) => kept.get(name) ?? null, setItem: (name: string, text: string) => kept.set(name, text) })
  setActivePinia(createPinia())
  // Without an address for `assets` the store would return before it fetches.
  overrideAddresses({ assets: 'http://127.0.0.1:1' })
  fetchNewest.mockReset()
})
afterEach(() => overrideAddresses({}))

it('offers a newer catalogue and keeps it once it is taken', async () => {
  const store = useLocalModelsCatalogueStore()
  fetchNewest.mockResolvedValue(published(10))
  // The second call finds a check under way and the third falls within six hours, so one fetch
  // serves all three.
  await Promise.all([store.initializeCatalog(), store.initializeCatalog()])
  await store.initializeCatalog()
  expect(fetchNewest).toHaveBeenCalledTimes(1)
  expect([store.catalog.version, store.hasUpdate]).toEqual([1, true])

  // An older catalogue, as from a cache on the way, does not replace the newer one.
  fetchNewest.mockResolvedValue(published(9, 1))
  // Version 9 is below the 10 already seen, so the waiting list keeps its three models instead of
  // one.
  await store.checkForUpdates({ force: true })
  expect(store.applyCatalogUpdate()).toEqual({ persisted: true })
  expect(store.applyCatalogUpdate()).toBeUndefined()

  // A fresh pinia builds the store anew, and it must read the list from localStorage.
  setActivePinia(createPinia())
  expect(useLocalModelsCatalogueStore().catalog.models).toHaveLength(3)
})

it.each([
  ['one with the same models', () => Promise.resolve({ ...shipped, version: 10 }), 'current'],
  ['none at all', () => Promise.reject(new Error('offline')), 'unavailable'],
])('offers nothing for %s', async (_, answer, status) => {
  fetchNewest.mockImplementation(answer)
  const store = useLocalModelsCatalogueStore()
  await store.checkForUpdates()
  expect([store.checkStatus, store.hasUpdate]).toEqual([status, false])
})
