const pageOf = (address: string | undefined): string | undefined => URL.parse(address ?? '')?.href.split('#')[0]

/** Also true for two places within a page. Many pages use "#" as the address of a picture that comes later. */
export function isSamePage(address: string, page: string | undefined): boolean {
  const known = pageOf(page)
  return known !== undefined && known === pageOf(address)
}
