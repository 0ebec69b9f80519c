/** Names as people and files bring them: they must stay text and leave the layout alone. */
export const LONG_TEXT = 'A name that somebody pasted from a document '.repeat(12).slice(0, 500)
export const RTL_TEXT = 'مشروع البحث الجديد 2026'
export const MARKUP_TEXT = '<img src=x onerror="globalThis.isMarkupRun = true"><b>bold</b>'
