/** How replies name what they were written from; the lines themselves are not shown. */
const MARKERS = [
  /\[vorn_attachments_inline\][\s\S]*?\[\/vorn_attachments_inline\]/gi,
  /\[sources?_used\][\s\S]*?\[\/sources?_used\]/gi,
  /\[\[vorn_(?:media|docs):[^\]\n]*\]\]/gi,
  /"(?:sourceIds(?:Used)?|vornMediaIds|vornDocumentIds)"\s*:\s*\[[^\]]*\]/gi,
  /^\W*(?:source[_ ]ids(?:[_ ]used)?|sources_used|vorn_(?:media|document)_ids):.*$/gim,
]
const ID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/gi

/** The ids that a reply names as its sources, each once. */
export function citedIds(text: string): string[] {
  return [...new Set(MARKERS.flatMap(marker => text.match(marker) ?? []).flatMap(marked => marked.match(ID) ?? []))]
}
