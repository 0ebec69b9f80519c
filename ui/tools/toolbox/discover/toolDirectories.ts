/** Where else MCP servers are found. `about`: a text of `toolbox.discover.directories`. */
export const TOOL_DIRECTORIES = [
  { title: 'MCP Servers', icon: 'IconMcp', about: 'reference', url: 'https://github.com/modelcontextprotocol/servers' },
  { title: 'Awesome MCP Servers', icon: 'tabler:sunglasses', about: 'curated', url: 'https://github.com/punkpeye/awesome-mcp-servers' },
  { title: 'Smithery', icon: 'IconSmithery', about: 'marketplace', url: 'https://smithery.ai' },
]
