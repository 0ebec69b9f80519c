/*
 * Holds the version lists by entity id in a shallow ref, beside a count of running loads. Every
 * change puts a new Map into the ref, because Vue does not notice a Map or list that is altered in
 * place.
 */
import type { ShallowRef } from 'vue'
import { computed, ref, shallowRef } from 'vue'

/** What the stores of versioned things know of the versions they have read: a list for each thing, the newest first. */
export function createVersionsState<Version extends { id: string }>() {
  const versions: ShallowRef<ReadonlyMap<string, Version[]>> = shallowRef(new Map())
  const loads = ref(0)

  const getVersionsForEntity = (entityId: string): Version[] => versions.value.get(entityId) ?? []
  const setVersions = (entityId: string, list: Version[]): void => void (versions.value = new Map(versions.value).set(entityId, list))
  // Callers know only the version id, so all lists are searched. Answers the pair of entity id and
  // list, or undefined, which makes replacing and removing do nothing.
  const findHolder = (versionId: string) => [...versions.value].find(([, list]) => list.some(({ id }) => id === versionId))

  return {
    isLoading: computed(() => loads.value > 0),
    beginLoading: (): void => void loads.value++,
    // Stays at 0 when a load is ended twice, or the next load would not show.
    endLoading: (): void => void (loads.value = Math.max(0, loads.value - 1)),
    getVersionsForEntity,
    setVersions,
    prependVersion: (entityId: string, version: Version): void => setVersions(entityId, [version, ...getVersionsForEntity(entityId)]),
    replaceVersion(versionId: string, version: Version): void {
      const holder = findHolder(versionId)
      if (holder)
        setVersions(holder[0], holder[1].map(known => known.id === versionId ? version : known))
    },
    removeVersion(versionId: string): void {
      const holder = findHolder(versionId)
      if (holder)
        setVersions(holder[0], holder[1].filter(({ id }) => id !== versionId))
    },
    clearVersionsForEntity(entityId: string): void {
      versions.value = new Map([...versions.value].filter(([id]) => id !== entityId))
    },
  }
}
