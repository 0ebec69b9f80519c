import { escapeHtml } from '#ui/core/escapeHtml.ts'

/** A text as it was written, with its line breaks. */
export const plainTextHtml = (text: string): string => `<p class="plain-text" dir="auto">${escapeHtml(text.trimEnd())}</p>`
