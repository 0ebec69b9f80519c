import type { Ref } from 'vue'
import { onScopeDispose, ref, watch } from 'vue'
import { fullAttachmentPath } from '#ui/core/constants/workspaces.ts'
import { getWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'

interface SharedPicture { url: Promise<string | undefined>, users: number }

/** Pictures by path. Each is read once for all places that show it, and released after the last. */
const shared = new Map<string, SharedPicture>()

async function load(path: string): Promise<string | undefined> {
  const file = await getWorkspaceFile(path).catch(() => undefined)
  return file && URL.createObjectURL(file)
}

function take(path: string): SharedPicture {
  const picture = shared.get(path) ?? { url: load(path), users: 0 }
  picture.users++
  shared.set(path, picture)
  return picture
}

function letGo(path: string): void {
  const picture = shared.get(path)!
  if (--picture.users > 0)
    return
  shared.delete(path)
  void picture.url.then(url => url && URL.revokeObjectURL(url))
}

/** The address of a picture or video in the library; undefined while it is read, null when its file is missing. */
export function useStoredPicture(fileId: () => string | undefined): Ref<string | null | undefined> {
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
    const loading = path ? take(path).url : undefined
    before && letGo(before)
    const loaded = await loading
    if (taken === path)
      url.value = path ? loaded ?? null : undefined
  }, { immediate: true })
  onScopeDispose(() => {
    const last = taken
    taken = undefined
    last && letGo(last)
  })
  return url
}
