export const valueOf = (tag: string, attribute: string): string | undefined => new RegExp(`\\s${attribute}="([^"]*)"`).exec(tag)?.[1]

/** Finds in an OpenDocument file the style of that name, or the nearest one that this is based on, which says something about an attribute. */
export function readOpenDocumentStyles(
  files: Record<string, string>,
  family: string,
): (name: string | undefined, attribute: string) => { name: string, value: string } | undefined {
  const { 'content.xml': content = '', 'styles.xml': styleSheet = '' } = files
  const styles = new Map(Array.from((styleSheet + content).matchAll(/<style:style\s[^<>]*?(?:\/>|>[\s\S]*?<\/style:style>)/g), ([style]) => style)
    .filter(style => new RegExp(`^[^>]*\\bstyle:family="(?:${family})"`).test(style))
    .map(style => [valueOf(style, 'style:name'), style]))
  return (name, attribute) => {
    for (let depth = 0; name !== undefined && depth < 20; depth++) {
      const style = styles.get(name) ?? ''
      const value = valueOf(style, attribute)
      if (value !== undefined)
        return { name, value }
      name = valueOf(style, 'style:parent-style-name')
    }
  }
}
