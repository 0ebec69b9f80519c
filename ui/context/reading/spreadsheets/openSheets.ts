const SIGNS: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: '\'' }

/** By the name as the file writes it, "P&amp;L": the package gives no other. */
export type OpenSheets = Map<string, { name: string, isHidden: boolean }>

const valueOf = (tag: string, name: string) => new RegExp(`\\s${name}="([^"]*)"`).exec(tag)?.[1]

/** The sheets of an OpenDocument file. The package does not tell which ones are hidden. */
export function findOpenSheets(content: string): OpenSheets {
  const styles = content.matchAll(/(<style:style\s[^<>]*>)\s*(<style:table-properties\s[^<>]*>)/g)
  const hidden = new Set(styles.filter(([,, looks]) => valueOf(looks!, 'table:display') === 'false').map(([, style]) => valueOf(style!, 'style:name')))
  return new Map(content.matchAll(/<table:table\s[^<>]*>/g).map(([tag]) => {
    const written = valueOf(tag, 'table:name') ?? ''
    const name = written.replace(/&(\w+);/g, (code, sign: string) => SIGNS[sign] ?? code)
    return [written, { name, isHidden: hidden.has(valueOf(tag, 'table:style-name')) }]
  }))
}
