const isOfWeb = (url: URL | null): url is URL => url?.protocol === 'https:' || url?.protocol === 'http:'

/** Whether a text is an address that requests can go to. */
export const isWebAddress = (text: string): boolean => isOfWeb(URL.parse(text.trim()))

/** The host of an absolute address without its "www", or null. */
export function domainFromURL(address: string | null | undefined): string | null {
  return URL.parse(address ?? '')?.hostname.replace(/^www\./, '') || null
}

/** Whether an address leads to the machine that asks. */
export const isThisMachine = (address: string | undefined): boolean => /^(?:.*\.)?localhost$|^127\.|^\[::1\]$/.test(URL.parse(address ?? '')?.hostname ?? '')

/** The address when it may stand behind a link: web pages only, nothing that runs or opens files. */
export function toSafeLinkHref(address: string | null | undefined): string | undefined {
  return address && isOfWeb(URL.parse(address)) ? address : undefined
}

/** A site's icon as the site itself serves it, so that nobody else learns what is read. */
export function buildFaviconUrl(address: string | null | undefined): string | undefined {
  const url = URL.parse(address ?? '')
  return isOfWeb(url) ? `${url.origin}/favicon.ico` : undefined
}
