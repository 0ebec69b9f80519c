import { readOpenDocumentStyles } from './openDocumentStyles.ts'

/**
 * In OpenDocument the style of a paragraph or table, or one that this is based on, can begin pages with another header.
 * The package overlooks such styles in lists, and those that are only based on one. Empty paragraphs before the text name all such pages.
 */
export function namePageStyles(files: Record<string, string>): Record<string, string> {
  const { 'content.xml': content = '' } = files
  const findStyle = readOpenDocumentStyles(files, 'paragraph|table')
  // Deleted paragraphs stand before all others.
  const text = content.slice(content.lastIndexOf('</text:tracked-changes>') + 1)
  const used = new Set(Array.from(text.matchAll(/<(?:text:[hp]|table:table)\s[^<>]*?\b(?:text|table):style-name="([^"]*)"/g), ([, name]) => name))
  const beginning = new Set(Array.from(used, name => findStyle(name, 'style:master-page-name')?.name ?? ''))
  const paragraphs = Array.from(beginning, name => `<text:p text:style-name="${name}"/>`).join('')
  return beginning.size > 0 ? { ...files, 'content.xml': content.replace(/<office:text(?:\s[^<>]*)?>/, start => start + paragraphs) } : files
}
