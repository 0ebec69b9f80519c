import type { HeaderEntry } from '#main/host/host.ts'

const ORIGIN_HEADER = 'Access-Control-Allow-Origin'

const OPEN_HEADERS: HeaderEntry[] = [
  { name: ORIGIN_HEADER, value: '*' },
  { name: 'Access-Control-Allow-Methods', value: 'GET, POST, PUT, DELETE, OPTIONS' },
  { name: 'Access-Control-Allow-Headers', value: '*' },
]

/**
 * Lets the page read what any remote server answers. Local engines decide themselves whom they
 * answer, and our own files keep their headers.
 */
export function openResponseToPage(address: string, headers: HeaderEntry[]): HeaderEntry[] | undefined {
  if (address.startsWith('http://localhost') || address.startsWith('app://'))
    return undefined
  const replaced = new Set([...OPEN_HEADERS.map(header => header.name), ORIGIN_HEADER.toLowerCase()])
  return [...headers.filter(header => !replaced.has(header.name)), ...OPEN_HEADERS]
}
