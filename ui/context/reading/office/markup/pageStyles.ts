const valueOf = (tag: string, attribute: string) => new RegExp(`\\s${attribute}="([^"]*)"`).exec(tag)?.[1]

/**
 * In OpenDocument the style of a paragraph or table, or one that this is based on, can begin pages with another header.
 * The package misses that in lists, and where the style has it from another. Empty paragraphs before the text name all such pages.
 */
export function namePageStyles(files: Record<string, string>): Record<string, string> {
  const { 'content.xml': content = '', 'styles.xml': styleSheet = '' } = files
  const styles = new Map(Array.from((styleSheet + content).matchAll(/<style:style\s(?=[^<>]*\bstyle:family="(?:paragraph|table)")[^<>]+>/g), ([tag]) => [valueOf(tag, 'style:name'), tag]))
  function beginningStyle(name?: string, depth = 0): string | undefined {
    const tag = styles.get(name)
    const isLast = !tag || depth > 20 || valueOf(tag, 'style:master-page-name') !== undefined
    return isLast ? tag && name : beginningStyle(valueOf(tag, 'style:parent-style-name'), depth + 1)
  }
  // Deleted paragraphs stand before all others.
  const text = content.slice(content.lastIndexOf('</text:tracked-changes>') + 1)
  const used = new Set(Array.from(text.matchAll(/<(?:text:[hp]|table:table)\s[^<>]*?\b(?:text|table):style-name="([^"]*)"/g), ([, name]) => name))
  const beginning = new Set(Array.from(used, name => beginningStyle(name) ?? ''))
  const paragraphs = Array.from(beginning, name => `<text:p text:style-name="${name}"/>`).join('')
  return beginning.size > 0 ? { ...files, 'content.xml': content.replace(/<office:text(?:\s[^<>]*)?>/, start => start + paragraphs) } : files
}
