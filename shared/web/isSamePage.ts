const pageOf = (address: string | undefined): string | undefined => URL.parse(address ?? '')?.href.split('#')[0]

/** Also for two places in it. Many pages name themselves, as "#", where a picture will stand later. */
export function isSamePage(address: string, page: string | undefined): boolean {
  const known = pageOf(page)
  return known !== undefined && known === pageOf(address)
}
