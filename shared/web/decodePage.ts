/** The text of a page in the encoding that its server or the page itself names, else as UTF-8. */
export function decodePage(bytes: Uint8Array, contentType: string): string {
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, 1024))
  const named = /charset\s*=\s*["']?([\w-]+)/i
  for (const encoding of [named.exec(contentType)?.[1], /<meta[^>]+charset[^>]*>/i.exec(head)?.[0].match(named)?.[1]]) {
    try {
      return new TextDecoder(encoding ?? 'none').decode(bytes)
    }
    catch {
      // Not named, or by a name that nobody knows.
    }
  }
  return new TextDecoder().decode(bytes)
}
