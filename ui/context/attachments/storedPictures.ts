import type { Ref } from 'vue'
import { onScopeDispose, ref, watch } from 'vue'
import { getWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { fullAttachmentPath } from '#ui/data/workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { getSmallPicture } from './smallPictures.ts'

interface SharedPicture { url: Promise<string | undefined>, users: number }

/** Pictures by path, and small ones by a key of their own. Each is read once for all places that show it, and released after the last. */
const shared = new Map<string, SharedPicture>()
const keyOf = (path: string, isSmall: boolean) => isSmall ? `small ${path}` : path

async function load(path: string, isSmall: boolean): Promise<string | undefined> {
  const file = await (isSmall ? getSmallPicture(path) : getWorkspaceFile(path)).catch(() => undefined)
  return file && URL.createObjectURL(file)
}

function take(path: string, isSmall: boolean): SharedPicture {
  const key = keyOf(path, isSmall)
  const picture = shared.get(key) ?? { url: load(path, isSmall), users: 0 }
  picture.users++
  shared.set(key, picture)
  return picture
}

function letGo(path: string, isSmall: boolean): void {
  const key = keyOf(path, isSmall)
  const picture = shared.get(key)!
  if (--picture.users > 0)
    return
  shared.delete(key)
  void picture.url.then(url => url && URL.revokeObjectURL(url))
}

/** The address of a picture or video in the library; undefined while it is read, null when its file is missing. With `isSmall`, large photos come in the size of a thumbnail. */
export function useStoredPicture(fileId: () => string | undefined, { isSmall = false } = {}): Ref<string | null | undefined> {
  const workspaces = useWorkspacesStore()
  const url = ref<string | null>()
  const pathOf = () => {
    const id = fileId()
    const slug = workspaces.activeWorkspace?.slug
    return id && slug ? fullAttachmentPath(slug, id) : undefined
  }
  let taken: string | undefined

  watch(pathOf, async (path) => {
    const before = taken
    taken = path
    url.value = undefined
    const loading = path ? take(path, isSmall).url : undefined
    before && letGo(before, isSmall)
    const loaded = await loading
    if (taken === path)
      url.value = path ? loaded ?? null : undefined
  }, { immediate: true })
  onScopeDispose(() => {
    const last = taken
    taken = undefined
    last && letGo(last, isSmall)
  })
  return url
}
