import type { WorkspaceLocations } from './workspaceLocations.ts'
import { encodeWindowsPathSegment, ensureRelativeStoragePath, resolveInside, slugOfPath } from './storagePaths.ts'

interface StoragePathResolverOptions {
  storageRoot: string
  locations: WorkspaceLocations
  platform?: NodeJS.Platform
}

export type ResolveStoragePath = (path: string) => string

/** Where a logical path lies on disk. Throws for paths that leave the storage and while their workspace is being moved. */
export function createStoragePathResolver({ storageRoot, locations, platform = process.platform }: StoragePathResolverOptions): ResolveStoragePath {
  return (path) => {
    const segments = ensureRelativeStoragePath(path).split('/')
    const slug = slugOfPath(segments.join('/'))
    if (!slug)
      return resolveInside(storageRoot, segments)
    locations.assertNotLocked(slug)
    const inner = segments.slice(2)
    return resolveInside(locations.folderOf(slug), platform === 'win32' ? inner.map(encodeWindowsPathSegment) : inner)
  }
}
