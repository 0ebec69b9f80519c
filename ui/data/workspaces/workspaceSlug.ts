import { workspaceFolderExists } from './workspaceFolders.ts'
import { fetchAllWorkspaces } from './workspaceRows.ts'

/** Windows gives these names to devices; no folder can have them. */
const DEVICE_NAME = /^(?:con|prn|aux|nul|com\d|lpt\d)$/i

/** A folder name of ASCII letters, digits, "_" and "-" that still resembles the name. */
export function slugify(name: string): string {
  const slug = name.normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase().replace(/[^\w-]+/g, '-').replace(/^-+|-+$/g, '').slice(0, 60)
  return !slug || DEVICE_NAME.test(slug) ? `workspace${slug && `-${slug}`}` : slug
}

/**
 * A slug that neither a workspace nor a folder in any storage has: a folder that could not be deleted
 * must never open as a new workspace. `ownSlug` stays free for its workspace; `refused` are taken elsewhere.
 */
export async function deriveWorkspaceSlug(
  name: string,
  { preferred = '', ownSlug, refused = [] }: { preferred?: string, ownSlug?: string, refused?: readonly string[] } = {},
): Promise<string> {
  const base = /^[\w-]+$/.test(preferred.trim()) && !DEVICE_NAME.test(preferred.trim()) ? preferred.trim() : slugify(name)
  // Two letter cases of one name are one folder on Windows and macOS.
  const taken = new Set([...(await fetchAllWorkspaces()).map(({ slug }) => slug.toLowerCase()), ...refused])
  for (let count = 1; ; count++) {
    const slug = count === 1 ? base : `${base}-${count}`
    if (slug === ownSlug || (!taken.has(slug.toLowerCase()) && !await workspaceFolderExists(slug)))
      return slug
  }
}
