import type { AttachmentRow, AttachmentsStudioFolderRow } from '#ui/data/schema/schema.ts'
import { useThrottleFn } from '@vueuse/core'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { onDeleted } from '#ui/core/deletions.ts'
import { logError } from '#ui/core/log/log.ts'
import { fetchAttachmentsStudioFolders, flattenAttachmentFolders } from '#ui/data/attachments/attachmentFolders.ts'
import { fetchNewestAttachments } from '#ui/data/attachments/attachments.ts'
import { onAttachmentsChanged } from '#ui/data/attachments/attachmentsChanged.ts'
import { DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID } from '#ui/data/folders.ts'

export type LibraryFolder = AttachmentsStudioFolderRow
/** Changed attachments by id; undefined for deleted ones. */
type Changes = Map<string, AttachmentRow | undefined>

const GATHERING_MS = 500

/** More than a screen shows. */
const FIRST_ITEMS = 60

export type ContextLibrary = ReturnType<typeof useContextLibrary>

/** The whole library, as it is stored at any moment while a screen shows it. */
export function useContextLibrary() {
  const folders = shallowRef<ReadonlyMap<string, LibraryFolder>>(new Map())
  const items = shallowRef<ReadonlyMap<string, AttachmentRow>>(new Map())
  const state = ref<'loading' | 'ready' | 'failed'>('loading')
  /** What changes while the library is read would be overwritten by the older rows. */
  let changedMeanwhile: Changes | undefined

  function withChanges(rows: ReadonlyMap<string, AttachmentRow>, changes: Changes): Map<string, AttachmentRow> {
    const changed = new Map(rows)
    changes.forEach((row, id) => row ? changed.set(id, row) : changed.delete(id))
    return changed
  }

  /** Shows the newest items at once: a large library takes a while to read. */
  async function showNewest(): Promise<void> {
    const newest = await fetchNewestAttachments(FIRST_ITEMS)
    if (newest.isOk && state.value === 'loading')
      items.value = new Map(newest.value.map(row => [row.id, row]))
  }

  async function load(): Promise<void> {
    const changes: Changes = changedMeanwhile = new Map()
    if (state.value === 'loading')
      await showNewest()
    const tree = await fetchAttachmentsStudioFolders()
    if (changedMeanwhile !== changes)
      return // A newer load is running.
    changedMeanwhile = undefined
    tree.unwrap((roots) => {
      const nodes = flattenAttachmentFolders(roots)
      folders.value = new Map(nodes.map(({ attachments, childrenFolders, ...folder }) => [folder.id, folder]))
      items.value = withChanges(new Map(nodes.flatMap(({ attachments }) => attachments.map(row => [row.id, row]))), changes)
      state.value = 'ready'
    }, (error) => {
      logError('Failed to read the context library', error)
      if (state.value === 'loading')
        state.value = 'failed'
    })
  }

  let notShown: Changes = new Map()
  function showChanges(): void {
    items.value = withChanges(items.value, notShown)
    notShown = new Map()
  }
  /** Each time all lists are sorted anew: many files that arrive come into them together. */
  const showSoon = useThrottleFn(showChanges, GATHERING_MS, true)

  function change(changes: Changes, show: () => unknown): void {
    changes.forEach((row, id) => {
      changedMeanwhile?.set(id, row)
      notShown.set(id, row)
    })
    void show()
  }

  onScopeDispose(onAttachmentsChanged((rows) => {
    change(new Map(rows.map(row => [row.id, row])), showSoon)
    // The folder may have been made elsewhere.
    if (state.value === 'ready' && rows.some(({ folderId }) => !folders.value.has(folderId ?? DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID)))
      void load()
  }))
  onScopeDispose(onDeleted('attachment', ids => change(new Map(ids.map(id => [id, undefined])), showChanges)))
  onScopeDispose(onDeleted('attachmentFolder', ids => folders.value = new Map([...folders.value].filter(([id]) => !ids.includes(id)))))

  /** Items whose folder is gone show in the default folder. */
  const folderOf = ({ folderId }: AttachmentRow) => folderId && folders.value.has(folderId) ? folderId : DEFAULT_ATTACHMENTS_STUDIO_FOLDER_ID

  return {
    folders,
    items,
    state,
    load,
    folderOf,
    itemsByFolder: computed(() => Map.groupBy(items.value.values(), folderOf)),
    /** Shows a folder that was made or changed here. */
    keepFolder: (folder: LibraryFolder) => void (folders.value = new Map(folders.value).set(folder.id, folder)),
  }
}
