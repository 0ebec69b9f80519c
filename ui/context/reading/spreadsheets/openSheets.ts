const SIGNS: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: '\'' }

/** By the name as the file writes it, "P&amp;L": the package gives no other. */
export type OpenSheets = Map<string, { name: string, isHidden: boolean }>

/** The sheets of an OpenDocument file. The package does not tell which ones are hidden. */
export function findOpenSheets(content: string): OpenSheets {
  const hidden = new Set(content.matchAll(/<style:style\s[^<>]*style:name="([^"]*)"[^<>]*>\s*<style:table-properties\s[^<>]*table:display="false"/g).map(([, style]) => style))
  return new Map(content.matchAll(/<table:table\s[^<>]*>/g).map(([tag]) => {
    const [written = '', style] = ['name', 'style-name'].map(name => new RegExp(`\\stable:${name}="([^"]*)"`).exec(tag)?.[1])
    return [written, { name: written.replace(/&(\w+);/g, (sign, name: string) => SIGNS[name] ?? sign), isHidden: hidden.has(style) }]
  }))
}
