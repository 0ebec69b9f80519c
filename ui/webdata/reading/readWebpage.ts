import type { WebExtractionOptions } from '#shared/channels/reading.ts'
import type { WebContentResponse } from '#shared/web/webContent.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { fetchWebContentInfo } from './desktopReader.ts'
import { readWithJina } from './readWithJina.ts'

const keys = SETTINGS_KEYS.ATTACHMENTS_STUDIO

const optionKeys: Record<keyof WebExtractionOptions, string> = {
  removeExactSelectors: keys.WEBSITE_DEFUDDLE_REMOVE_EXACT_SELECTORS,
  removePartialSelectors: keys.WEBSITE_DEFUDDLE_REMOVE_PARTIAL_SELECTORS,
  removeHiddenElements: keys.WEBSITE_DEFUDDLE_REMOVE_HIDDEN_ELEMENTS,
  removeLowScoring: keys.WEBSITE_DEFUDDLE_REMOVE_LOW_SCORING,
  removeSmallImages: keys.WEBSITE_DEFUDDLE_REMOVE_SMALL_IMAGES,
  removeImages: keys.WEBSITE_DEFUDDLE_REMOVE_IMAGES,
  removeContentPatterns: keys.WEBSITE_DEFUDDLE_REMOVE_CONTENT_PATTERNS,
  standardize: keys.WEBSITE_DEFUDDLE_STANDARDIZE,
  contentSelector: keys.WEBSITE_DEFUDDLE_CONTENT_SELECTOR,
  includeReplies: keys.WEBSITE_DEFUDDLE_INCLUDE_REPLIES,
}

interface ReadingWishes {
  /** Only for Jina, which is paid by the token. */
  tokenBudget?: number
  /** The page goes into the library: it needs a preview picture, and may also be a picture or document itself. */
  isKept?: boolean
}

const HAS_PICTURE = /!\[[^\]]*\]\(|<img\b/i
const PICTURE_LIMIT_MS = 10_000

/** Jina names no preview picture; the page's site may. The page is kept without one, too. */
async function addPictureOfSite(page: WebContentResponse, signal?: AbortSignal): Promise<WebContentResponse> {
  if (HAS_PICTURE.test(page.data.content))
    return page
  const limit = AbortSignal.timeout(PICTURE_LIMIT_MS)
  const found = await fetchWebContentInfo({ url: page.data.url }, signal ? AbortSignal.any([signal, limit]) : limit)
  const thumbnailDataUrl = found.unwrap(({ data }) => data.thumbnailDataUrl, () => undefined)
  return { ...page, data: { ...page.data, thumbnailDataUrl } }
}

/** Reads a page as the user has set it for all pages; throws when that cannot be done. */
export async function readWebpage(url: string, signal?: AbortSignal, { tokenBudget, isKept }: ReadingWishes = {}): Promise<WebContentResponse> {
  // What is not set takes its default in the desktop process.
  const read = (key: string) => useSettingsStore().findSetting(key, undefined)
  if (await read(keys.WEBSITE_PROVIDER) === 'jina')
    return isKept ? addPictureOfSite(await readWithJina(url, signal, tokenBudget), signal) : readWithJina(url, signal, tokenBudget)
  const options = await Promise.all(Object.entries(optionKeys).map(async ([name, key]) => [name, await read(key)]))
  const contentFormat = await read(keys.WEBSITE_CONTENT_FORMAT)
  return (await fetchWebContentInfo({ url, contentFormat, defuddleOptions: Object.fromEntries(options), ...isKept && { takesFiles: true } }, signal)).unwrap()
}
