/** The name that a file has behind its address. */
export function nameInAddress(address: string): string {
  const name = new URL(address).pathname.split('/').at(-1)!
  try {
    return decodeURIComponent(name)
  }
  catch {
    return name
  }
}

type PageKind = 'html' | 'text' | 'other'

/** What there is to read behind an address: servers that say nothing mostly send pages. */
export function kindOfPage(contentType: string): PageKind {
  const type = contentType.split(';')[0]!.trim().toLowerCase()
  if (!type || (/^text\/html$|\bxml$/.test(type) && type !== 'image/svg+xml'))
    return 'html'
  return /^text\/|\bjson$|^application\/(?:javascript|yaml|x-yaml|toml)$/.test(type) ? 'text' : 'other'
}
