// @vitest-environment happy-dom
import type { Toast } from '@nuxt/ui/composables'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { shallowRef } from 'vue'

/** A page that knows only what was stored. */
async function openPage() {
  // The map of drafts lives in the module, so a fresh import starts with an empty one, while
  // `localStorage` stays as it is. That stands for a reload.
  vi.resetModules()
  return await import('./drafts.ts')
}

/**
 * Writes at once what would else wait 300 ms for its timer. Pages opened earlier in a test still
 * listen, but have nothing unwritten left.
 */
const leavePage = () => window.dispatchEvent(new Event('pagehide'))

/** The browser's storage with room for so many characters. */
function smallStorage(room: number): Storage {
  // The methods lie on the prototype, so that `Object.keys` lists stored names only, as drafts.ts
  // expects of `localStorage`.
  const storage = Object.create({
    getItem: (name: string) => storage[name] ?? null,
    removeItem: (name: string) => delete storage[name],
    setItem(name: string, value: string) {
      // The old value under the same name does not count, as the new one replaces it.
      const others = Object.keys(storage).filter(key => key !== name).reduce((sum, key) => sum + storage[key].length, 0)
      if (others + value.length > room)
        throw new DOMException('full', 'QuotaExceededError')
      storage[name] = value
    },
  })
  return storage
}

describe('drafts', () => {
  beforeEach(() => vi.stubGlobal('localStorage', smallStorage(2000)))

  it('outlive a reload until they are forgotten', async () => {
    // An emptied field is a draft too: only undefined removes the entry.
    (await openPage()).useDraft(() => 'edit:1').value = ''
    leavePage()

    const draft = (await openPage()).useDraft(() => 'edit:1')
    expect(draft.value).toBe('')
    draft.value = undefined
    leavePage()

    expect((await openPage()).useDraft(() => 'edit:1').value).toBeUndefined()
  })

  it('go with what they belong to', async () => {
    const { useDraft } = await openPage()
    const { announceDeletion } = await import('../deletions.ts')
    // An id counts wherever it stands between colons, at the end or in the middle.
    for (const key of ['prompt:gone', 'prompt:kept', 'edit:markdown:gone', 'memory:gone:message'])
      useDraft(() => key).value = 'text'
    await announceDeletion('split', ['gone'])
    leavePage()
    expect(Object.keys(localStorage)).toEqual(['draft:prompt:kept'])
  })

  it('go with their workspace, also what is written while its page still stands', async () => {
    const { openDraftsOf, useDraft } = await openPage()
    const { announceDeletion, onDeleted } = await import('../deletions.ts')
    const { forgetWorkspacesInStorage } = await import('../system/pageStorage.ts')
    onDeleted('workspace', forgetWorkspacesInStorage)
    localStorage.setItem('draft:other:prompt:new', 'kept')
    localStorage.setItem('studio-model:client', 'model')
    openDraftsOf('client')
    useDraft(() => 'prompt:new').value = 'The son is disinherited'
    await announceDeletion('workspace', ['client'])
    // This still lands among the unwritten drafts, but once the workspace is deleted `writeDrafts`
    // goes through none of them.
    useDraft(() => 'prompt:new').value = 'The son is'
    leavePage()
    expect(Object.keys(localStorage)).toEqual(['draft:other:prompt:new'])
  })

  it('stay whatever the clock says', async () => {
    (await openPage()).useDraft(() => 'edit:1').value = 'not lost'
    leavePage()
    // About three years ahead. The stored time only ranks drafts when room is short, so age alone
    // removes nothing.
    vi.useFakeTimers({ now: Date.now() + 1e11 })
    onTestFinished(() => void vi.useRealTimers())
    expect((await openPage()).useDraft(() => 'edit:1').value).toBe('not lost')
  })

  it('that are too long leave the others alone, and the user is told once', async () => {
    vi.stubGlobal('localStorage', smallStorage(5_000_000))
    const { useDraft, writeDrafts } = await openPage()
    const toasts = shallowRef<Toast[]>([])
    const { provideToasts } = await import('../notices/toast.ts')
    provideToasts({ toasts, remove: () => toasts.value = [], clear: () => {} })
    const write = (length: number) => {
      const before = toasts.value
      useDraft(() => 'prompt:log').value = 'x'.repeat(length)
      writeDrafts()
      // The same array as before means that no toast came or went.
      return toasts.value === before ? 'silent' : toasts.value.length
    }
    useDraft(() => 'prompt:other').value = 'short'
    // The limit is 1,000,000 for one draft, so the storage would have had room. The first is
    // refused and told, the second refused silently, the third stored, which takes the toast away;
    // hence the fourth is told anew, and its removal leaves only the other draft.
    expect([2_000_000, 2_000_001, 10, 2_000_000].map(write)).toEqual([1, 'silent', 0, 1])
    expect(Object.keys(localStorage)).toEqual(['draft:prompt:other'])
  })

  it('stay however many there are', async () => {
    vi.stubGlobal('localStorage', smallStorage(5_000_000))
    const { useDraft } = await openPage()
    for (let index = 0; index < 300; index++)
      useDraft(() => `edit:${index}`).value = 'word'
    leavePage()
    expect((await openPage()).useDraft(() => 'edit:0').value).toBe('word')
  })

  it('give up the oldest when the storage is full', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const { useDraft } = await openPage()
    for (let index = 0; index < 20; index++) {
      useDraft(() => `edit:${index}`).value = 'word '.repeat(40)
      // Longer than the write delay, so each draft is stored by itself and with a later time than
      // the one before.
      vi.advanceTimersByTime(1000)
    }
    vi.useRealTimers()

    const { useDraft: useStored } = await openPage()
    // Each entry takes 237 characters with its JSON, so eight fit into 2000. From the ninth on,
    // each new one pushes out the oldest, and 12 to 19 remain.
    expect(useStored(() => 'edit:0').value).toBeUndefined()
    expect(useStored(() => 'edit:19').value).toHaveLength(200)
  })
})
