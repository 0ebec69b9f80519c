import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'

/** What a tool has answered. Most servers repeat their data as text; some send the data alone. */
export function contentOf({ content, structuredContent }: CallToolResult): CallToolResult['content'] {
  return content.length === 0 && structuredContent ? [{ type: 'text', text: JSON.stringify(structuredContent) }] : content
}
