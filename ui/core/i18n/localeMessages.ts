import type { MessageTree } from './baseCatalogue.ts'
import { addressOf } from '#shared/addresses.ts'
import { tryParseJson } from '../json.ts'
import { logNotice, logWarn } from '../log/log.ts'
import { getDesktopFetch } from '../network/desktopFetch.ts'
import { readCachedLocale, writeCachedLocale } from './localeCache.ts'
import { DEVELOPER_LOCALE, isBaseLocale, localeFileName } from './localeCodes.ts'
import { applyBundledLocaleOverrides, findBundledLocaleFile } from './localeFiles.ts'

export type LocaleSource = 'bundled' | 'opfs' | 'remote'

export const loadBaseLocaleMessages = async (): Promise<MessageTree> => (await import('./wholeCatalogue.ts')).wholeCatalogue

/** The translation from the server; an empty one when ours is still the newest. */
async function fetchRemoteLocale({ code, cachedEtag }: { code: string, cachedEtag?: string | null }) {
  const response = await (getDesktopFetch() ?? fetch)(`${addressOf('translations')}/${localeFileName(code)}`, {
    headers: cachedEtag ? { 'If-None-Match': cachedEtag } : {},
  })
  if (response.status === 304)
    return { messages: {}, etag: cachedEtag ?? null, notModified: true }
  if (!response.ok)
    throw new Error(`Failed to fetch locale ${code}: ${response.status}`)
  return { messages: await response.json() as MessageTree, etag: response.headers.get('etag'), notModified: false }
}

interface LoadedLocale { messages: MessageTree, source: LocaleSource }

/** A locale's texts from the program or the cache; nothing when only the server has them. */
export async function findLocaleAtHand(code: string): Promise<LoadedLocale | undefined> {
  if (isBaseLocale(code))
    return { messages: await loadBaseLocaleMessages(), source: 'bundled' }
  // Without any texts, each shows as its key.
  if (code === DEVELOPER_LOCALE)
    return { messages: {}, source: 'bundled' }

  const bundled = tryParseJson((await findBundledLocaleFile({ code }))?.raw) as MessageTree | null
  if (bundled)
    return { messages: await applyBundledLocaleOverrides({ code, messages: bundled }), source: 'bundled' }

  const cached = await readCachedLocale(code)
  return cached && { messages: await applyBundledLocaleOverrides({ code, messages: cached.messages }), source: 'opfs' }
}

export async function loadLocaleMessages(code: string): Promise<LoadedLocale> {
  const atHand = await findLocaleAtHand(code)
  if (atHand)
    return atHand
  const { messages, etag } = await fetchRemoteLocale({ code })
  // The cache keeps the server's texts; ours are laid over them at every load.
  await writeCachedLocale({ code, messages, etag })
  return { messages: await applyBundledLocaleOverrides({ code, messages }), source: 'remote' }
}

/** True when the server had a newer translation than the cache. */
export async function refreshCachedLocale(code: string): Promise<boolean> {
  if (isBaseLocale(code) || code === DEVELOPER_LOCALE || await findBundledLocaleFile({ code }))
    return false
  const cached = await readCachedLocale(code)
  if (!cached)
    return false
  try {
    const { messages, etag, notModified } = await fetchRemoteLocale({ code, cachedEtag: cached.etag })
    if (!notModified)
      await writeCachedLocale({ code, messages, etag })
    logNotice(notModified ? `Locale ${code} is up-to-date` : `Locale ${code} updated from remote`)
    return !notModified
  }
  catch (error) {
    logWarn(`Failed to refresh locale ${code}:`, error)
    return false
  }
}
