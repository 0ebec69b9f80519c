/** What a text file with markup really is, where the markup would only fill the prompt: nobody works on it. */
export function markupKindOf(name: string, bytes: Uint8Array): 'workbook' | 'page' | undefined {
  // Of a chat that Telegram has exported, nine tenths are markup.
  if (/\.html$/i.test(name) && new TextDecoder().decode(bytes.subarray(0, 4000)).includes('class="page_body chat_page"'))
    return 'page'
  // Banks, portals and bookkeeping programs give all their tables the ending ".xls", whatever their format.
  const head = /\.xls$/i.test(name) ? new TextDecoder().decode(bytes.subarray(0, 1000)) : ''
  if (/^\s*<\?xml[\s\S]*(?:Excel\.Sheet|urn:schemas-microsoft-com:office:spreadsheet)/.test(head) && !/<html/i.test(head))
    return 'workbook'
  return /^\s*(?:<\?xml[^>]*>\s*)?<(?:!doctype html|html|head|meta|style|body|div|table)\b/i.test(head) ? 'page' : undefined
}
