/*
 * Keeps a filtered, paged list of notifications in step with the database. A change of the filter,
 * the timer and a purge or clear all go through load, which starts again at the first page, while
 * loadMore appends to what is there. Both compare a shared generation after waiting, so that an
 * answer overtaken by a newer load is dropped. Failures end in a toast and leave the shown entries
 * as they are.
 */
import type { NotificationRow } from '#ui/data/schema/schema.ts'
import { refDebounced, useIntervalFn, useLocalStorage } from '@vueuse/core'
import { computed, ref, shallowRef, watch } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { clearAllNotifications, countNotifications, deleteNotification, fetchNotifications, purgeNotificationsOlderThan } from '#ui/data/notifications/notifications.ts'

const PAGE_SIZE = 50
const SEARCH_DELAY = 300
const REFRESH_INTERVAL = 5000

const text = (name: string) => t(`notifications.${name}`)

/** The entries of the notifications log, page by page. */
export function useNotificationsLog() {
  const toast = useAppToast()
  // Shallow: only a new array is noticed, so every change replaces the list instead of altering
  // it.
  const entries = shallowRef<NotificationRow[]>([])
  const total = ref(0)
  const hasMore = ref(true)
  const isLoading = ref(false)
  const isLoadingMore = ref(false)
  const level = ref('all')
  const search = ref('')
  const searched = refDebounced(search, SEARCH_DELAY)
  const isAutoRefreshing = useLocalStorage('notifications.autoRefresh', false)
  /** A page that was asked for before the list began anew no longer belongs to it. */
  let generation = 0

  // 'all' and a blank search become undefined, which stands for no restriction.
  const filter = computed(() => ({ level: level.value === 'all' ? undefined : level.value, search: searched.value.trim() || undefined }))

  const fail = (summary: string, error: Error) => toast.add({ severity: 'error', summary: text(summary), detail: error.message, life: 5000 })
  const succeed = (summary: string) => toast.add({ severity: 'success', summary: text(summary), life: 3000 })

  async function load(): Promise<void> {
    const current = ++generation
    isLoading.value = true
    // A loadMore that is overtaken returns without clearing its flag, so it is cleared here.
    // Otherwise no further page could be asked for.
    isLoadingMore.value = false
    const loaded = await Result.from(() =>
      Promise.all([fetchNotifications({ ...filter.value, limit: PAGE_SIZE, offset: 0 }), countNotifications(filter.value)]),
    )
    // The newer load owns isLoading now and clears it itself.
    if (current !== generation)
      return
    isLoading.value = false
    if (loaded.isErr)
      return void fail('loadError', loaded.error)
    const [page, count] = loaded.value
    entries.value = page
    total.value = count
    // A full page is taken as a sign of more. With exactly 50 entries, one further request comes
    // back empty and settles it.
    hasMore.value = page.length === PAGE_SIZE
  }

  async function loadMore(): Promise<void> {
    if (isLoading.value || isLoadingMore.value || !hasMore.value)
      return
    const current = generation
    isLoadingMore.value = true
    const loaded = await Result.from(() => fetchNotifications({ ...filter.value, limit: PAGE_SIZE, offset: entries.value.length }))
    if (current !== generation)
      return
    isLoadingMore.value = false
    if (loaded.isErr)
      return void fail('loadError', loaded.error)
    // Entries written meanwhile have moved some of the first page into this one.
    const known = new Set(entries.value.map(({ id }) => id))
    entries.value = [...entries.value, ...loaded.value.filter(({ id }) => !known.has(id))]
    // Counts the page as it was fetched, before known entries were left out: 50 rows with 5 known
    // ones add 45 and still mean that more may follow.
    hasMore.value = loaded.value.length === PAGE_SIZE
  }

  async function remove({ id }: NotificationRow): Promise<void> {
    const removed = await Result.from(() => deleteNotification(id))
    if (removed.isErr)
      return void fail('deleteError', removed.error)
    // Taken out here without a new load, so the pages already fetched stay in view.
    entries.value = entries.value.filter(entry => entry.id !== id)
    total.value = Math.max(0, total.value - 1)
    succeed('deleted')
  }

  async function purge(days: number): Promise<void> {
    const purged = await Result.from(() => purgeNotificationsOlderThan(days))
    if (purged.isErr)
      return void fail('purgeError', purged.error)
    await load()
    succeed('purged')
  }

  async function clear(): Promise<void> {
    const cleared = await Result.from(clearAllNotifications)
    if (cleared.isErr)
      return void fail('clearError', cleared.error)
    await load()
    succeed('cleared')
  }

  // The first run fills the list. The search arrives here only after its delay, a change of the
  // level at once.
  watch(filter, load, { immediate: true })
  const refresher = useIntervalFn(load, REFRESH_INTERVAL, { immediate: false })
  watch(isAutoRefreshing, isOn => isOn ? refresher.resume() : refresher.pause(), { immediate: true })

  function toggleAutoRefresh(): void {
    isAutoRefreshing.value = !isAutoRefreshing.value
    // The timer first fires after a whole interval, so switching it on loads right away.
    if (isAutoRefreshing.value)
      void load()
  }

  return {
    entries,
    total,
    hasMore,
    isLoading,
    isLoadingMore,
    level,
    search,
    searched,
    isAutoRefreshing,
    load,
    loadMore,
    remove,
    purge,
    clear,
    toggleAutoRefresh,
    fail,
    succeed,
  }
}
