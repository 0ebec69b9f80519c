/*
 * Gets JSON documents by name from a bundled loader, a copy in the origin's private file system or
 * the assets address. Loading stops at the first source that has the document and keeps a copy of
 * what it had to fetch. Refreshing is a separate step that sends the copy's ETag and replaces the
 * copy if the server has something else, so loading goes on giving the old copy until a refresh
 * has succeeded.
 */
import { addressOf } from '#shared/addresses.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { logInfo, logWarn } from '#ui/core/log/log.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { DEFAULT_TIMEOUT_MS } from '#ui/core/network/timeouts.ts'
import { readOpfsFile, writeOpfsFile } from '../files/opfsFiles.ts'

export interface RemoteAsset { data: unknown, etag: string | null, notModified: boolean }

export interface AssetRequest {
  name: string
  /** A copy that ships with the program and is never renewed. */
  bundledLoader?: () => Promise<unknown>
}

export interface LoadedAsset { data: unknown, source: 'bundled' | 'remote' | 'opfs' }

interface PrivateCopy { data: unknown, etag: string | null }

const fileNameOf = (name: string) => `${name}.json`
const copyPathOf = (name: string) => `assets/${fileNameOf(name)}`

export async function fetchRemoteAsset({ assetName, cachedEtag }: { assetName: string, cachedEtag?: string | null }): Promise<RemoteAsset> {
  const response = await (getDesktopFetch() ?? fetch)(`${addressOf('assets')}/${fileNameOf(assetName)}`, {
    headers: cachedEtag ? { 'If-None-Match': cachedEtag } : {},
    signal: AbortSignal.timeout(DEFAULT_TIMEOUT_MS),
  })
  // Has to come before the check of ok, which is false for 304 as for any status outside 200 to
  // 299. The empty data is no document, so callers must look at notModified first.
  if (response.status === 304)
    return { data: {}, etag: cachedEtag ?? null, notModified: true }
  if (!response.ok)
    throw new Error(`Failed to fetch asset ${assetName}: ${response.status}`)
  return { data: await response.json(), etag: response.headers.get('etag'), notModified: false }
}

/** Document and ETag lie in one file, so that neither is ever newer than the other. */
async function readPrivateCopy(name: string): Promise<PrivateCopy | undefined> {
  // A file that cannot be read counts as no copy, and so does text that does not parse.
  const file = await readOpfsFile(copyPathOf(name)).catch(() => undefined)
  return file ? tryParseJson(await file.text()) as PrivateCopy | null ?? undefined : undefined
}

/** A copy that cannot be kept costs another transfer, nothing more. */
async function writePrivateCopy(name: string, copy: PrivateCopy): Promise<void> {
  await writeOpfsFile(copyPathOf(name), new Blob([JSON.stringify(copy)])).catch(error => logWarn('Failed to keep a copy of asset', name, error))
}

/**
 * A loader that fails is treated like one that was not given, and the next source gets its turn.
 */
const loadBundled = (loader: AssetRequest['bundledLoader']) => loader?.().catch(() => undefined)

/** The first source that has the asset answers. */
export async function loadRemoteAsset({ name, bundledLoader }: AssetRequest): Promise<LoadedAsset> {
  const bundled = await loadBundled(bundledLoader)
  if (bundled)
    return { data: bundled, source: 'bundled' }
  const copy = await readPrivateCopy(name)
  if (copy?.data)
    return { data: copy.data, source: 'opfs' }
  // The last source: if it fails, the error goes to the caller.
  const { data, etag } = await fetchRemoteAsset({ assetName: name })
  await writePrivateCopy(name, { data, etag })
  return { data, source: 'remote' }
}

/** The new document, or null when there is nothing new. */
export async function refreshRemoteAsset({ name, bundledLoader }: AssetRequest): Promise<unknown> {
  try {
    // loadRemoteAsset prefers the bundled document, so a newer copy would not be used.
    if (await loadBundled(bundledLoader))
      return null
    const copy = await readPrivateCopy(name)
    // Only what was loaded before is renewed; the first transfer is left to loadRemoteAsset.
    if (!copy)
      return null
    const { data, etag, notModified } = await fetchRemoteAsset({ assetName: name, cachedEtag: copy.etag })
    if (notModified) {
      logInfo(`Asset ${name} is up-to-date`)
      return null
    }
    // Stores the new ETag along with the document, so that the next refresh asks with it.
    await writePrivateCopy(name, { data, etag })
    logInfo(`Asset ${name} updated from remote`)
    return data
  }
  catch (error) {
    logWarn(`Failed to refresh asset ${name}:`, error)
    // For the caller a failed refresh looks like no news, and the stored copy remains in use.
    return null
  }
}
