/*
 * Lists MCP servers that can be added without typing their settings, as plain data computed once
 * when the module loads. Small helpers build each config: two describe a local program started
 * through a package runner, one points to a server reached over HTTP, and one adds named
 * environment variables to a finished config. A config may still have gaps, such as a word in
 * braces among its arguments, a key in env or a bearer token, so an entry is a template to
 * complete and not always a setting that can run at once. Nothing is started or fetched here.
 */
import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'

/**
 * Ties what a person reads about a server to the config that reaches it. The compiler checks the
 * shape of the config but not whether the notes agree with it: an entry whose config has a key, a
 * token or a login to settle says so in its notes, so the two have to change together.
 */
export interface BuiltInTool {
  toolId: string
  name: string
  /**
   * A few short sentences. The two browser tools append the same constant, so that the warning
   * about their profile reads alike in both.
   */
  notes: string
  /**
   * The name carries its icon set as a prefix, as in 'tabler:folder'.
   */
  colorIcon: { name: string }
  /**
   * Comes in two shapes: command and args for a local program, or transport 'http' with url and
   * auth. For 'filesystem' it is the command npx with the args -y, the package name and
   * '{folder}'. Such a placeholder stands as an argument of its own, not inside a longer one.
   */
  config: McpServerConfig
  /** The page on which its makers describe the tool. */
  src: string
}

/** Of the npm registry. A name in braces is asked for when the tool is set up. */
const npx = (...args: string[]): McpServerConfig => ({ command: 'npx', args: ['-y', ...args] })
/** Of the Python package index. */
const uvx = (...args: string[]): McpServerConfig => ({ command: 'uvx', args })
/**
 * Leaves the auth key out altogether when none is given, since spreading undefined adds nothing.
 * The entries below each pass one: 'none' for servers that need no login, 'bearer' where a token
 * is needed, and 'oauth' where the user is asked to log in.
 */
const http = (url: string, auth?: McpServerConfig['auth']): McpServerConfig => ({ transport: 'http', url, ...(auth && { auth }) })
/**
 * Returns a copy whose env has each name as a key with a blank value: for 'exa' the command and
 * args stay, and env gets the one key EXA_API_KEY. As env comes after the spread, it replaces an
 * env that the config already had and does not merge with it. The configs made by npx have none,
 * so nothing is lost here; several keys belong in one call, not in nested ones.
 */
const withKeys = (config: McpServerConfig, ...names: string[]): McpServerConfig => ({ ...config, env: Object.fromEntries(names.map(name => [name, ''])) })
/**
 * Makes the src link for servers that live side by side in one repository. It takes the folder's
 * name there, which can differ from toolId: 'sequential-thinking' passes 'sequentialthinking'.
 */
const referenceServer = (folder: string) => `https://github.com/modelcontextprotocol/servers/tree/main/src/${folder}`

/** All chats share the browser's profile, which holds the user's logins. */
const ONE_PROFILE = 'Works in one chat at a time; with the argument --isolated in several, but then without lasting logins.'

/** MCP servers that are offered ready-made. */
export const builtInTools: BuiltInTool[] = [
  { toolId: 'filesystem', name: 'Filesystem', notes: 'Reads, writes and searches files within one folder.', colorIcon: { name: 'tabler:folder' }, config: npx('@modelcontextprotocol/server-filesystem', '{folder}'), src: referenceServer('filesystem') },
  { toolId: 'memory', name: 'Memory', notes: 'Remembers facts from chat to chat in a graph of its own.', colorIcon: { name: 'tabler:brain' }, config: npx('@modelcontextprotocol/server-memory'), src: referenceServer('memory') },
  { toolId: 'sequential-thinking', name: 'Sequential Thinking', notes: 'Lets a model take a problem apart in steps that it can revise.', colorIcon: { name: 'tabler:list-numbers' }, config: npx('@modelcontextprotocol/server-sequential-thinking'), src: referenceServer('sequentialthinking') },
  { toolId: 'everything', name: 'Everything', notes: 'Sample tools of all kinds, to try how servers work.', colorIcon: { name: 'tabler:test-pipe' }, config: npx('@modelcontextprotocol/server-everything'), src: referenceServer('everything') },
  { toolId: 'fetch', name: 'Fetch', notes: 'Reads web pages as Markdown.', colorIcon: { name: 'tabler:world-download' }, config: uvx('mcp-server-fetch'), src: referenceServer('fetch') },
  { toolId: 'git', name: 'Git', notes: 'Reads the history of a git repository and makes commits.', colorIcon: { name: 'tabler:git-branch' }, config: uvx('mcp-server-git', '--repository', '{repository}'), src: referenceServer('git') },
  { toolId: 'time', name: 'Time', notes: 'Tells the time and converts it between time zones.', colorIcon: { name: 'tabler:clock' }, config: uvx('mcp-server-time'), src: referenceServer('time') },
  { toolId: 'playwright', name: 'Playwright', notes: `Uses web pages in a browser: opens, clicks, types and reads. ${ONE_PROFILE}`, colorIcon: { name: 'tabler:browser' }, config: npx('@playwright/mcp@latest'), src: 'https://github.com/microsoft/playwright-mcp' },
  { toolId: 'chrome-devtools', name: 'Chrome DevTools', notes: `Debugs web pages in Chrome: console, network and performance. ${ONE_PROFILE}`, colorIcon: { name: 'tabler:brand-chrome' }, config: npx('chrome-devtools-mcp@latest'), src: 'https://github.com/ChromeDevTools/chrome-devtools-mcp' },
  { toolId: 'desktop-commander', name: 'Desktop Commander', notes: 'Runs commands in a terminal and edits files on this computer.', colorIcon: { name: 'tabler:terminal-2' }, config: npx('@wonderwhy-er/desktop-commander@latest'), src: 'https://github.com/wonderwhy-er/DesktopCommanderMCP' },
  { toolId: 'database', name: 'SQL Database', notes: 'Reads and changes data in PostgreSQL, MySQL, MariaDB, SQL Server and SQLite by a connection address.', colorIcon: { name: 'tabler:database' }, config: npx('@bytebase/dbhub', '--transport', 'stdio', '--dsn', '{dsn}'), src: 'https://github.com/bytebase/dbhub' },
  { toolId: 'brave-search', name: 'Brave Search', notes: 'Searches the web, pictures, videos and news. Needs an API key.', colorIcon: { name: 'tabler:search' }, config: withKeys(npx('@brave/brave-search-mcp-server', '--transport', 'stdio'), 'BRAVE_API_KEY'), src: 'https://github.com/brave/brave-search-mcp-server' },
  { toolId: 'tavily', name: 'Tavily Search', notes: 'Searches the web and extracts pages. Needs an API key.', colorIcon: { name: 'tabler:zoom-code' }, config: withKeys(npx('tavily-mcp@latest'), 'TAVILY_API_KEY'), src: 'https://github.com/tavily-ai/tavily-mcp' },
  { toolId: 'exa', name: 'Exa Search', notes: 'Searches the web by meaning. Needs an API key.', colorIcon: { name: 'tabler:world-search' }, config: withKeys(npx('exa-mcp-server'), 'EXA_API_KEY'), src: 'https://github.com/exa-labs/exa-mcp-server' },
  { toolId: 'firecrawl', name: 'Firecrawl', notes: 'Searches, fetches and crawls web sites. Needs an API key.', colorIcon: { name: 'tabler:flame' }, config: withKeys(npx('firecrawl-mcp'), 'FIRECRAWL_API_KEY'), src: 'https://github.com/firecrawl/firecrawl-mcp-server' },
  { toolId: 'context7', name: 'Context7', notes: 'Finds current documentation of programming libraries.', colorIcon: { name: 'tabler:books' }, config: npx('@upstash/context7-mcp'), src: 'https://github.com/upstash/context7' },
  { toolId: 'deepwiki', name: 'DeepWiki', notes: 'Answers questions about public GitHub repositories.', colorIcon: { name: 'tabler:book' }, config: http('https://mcp.deepwiki.com/mcp', { type: 'none' }), src: 'https://docs.devin.ai/work-with-devin/deepwiki-mcp' },
  { toolId: 'microsoft-learn', name: 'Microsoft Learn', notes: 'Searches the documentation of Microsoft.', colorIcon: { name: 'tabler:brand-windows' }, config: http('https://learn.microsoft.com/api/mcp', { type: 'none' }), src: 'https://github.com/MicrosoftDocs/mcp' },
  { toolId: 'github', name: 'GitHub', notes: 'Works with repositories, issues and pull requests. Needs a personal access token.', colorIcon: { name: 'tabler:brand-github' }, config: http('https://api.githubcopilot.com/mcp/', { type: 'bearer', token: '' }), src: 'https://github.com/github/github-mcp-server' },
  { toolId: 'hugging-face', name: 'Hugging Face', notes: 'Finds models, data sets, papers and demos.', colorIcon: { name: 'tabler:mood-smile' }, config: http('https://huggingface.co/mcp', { type: 'none' }), src: 'https://github.com/huggingface/hf-mcp-server' },
  { toolId: 'notion', name: 'Notion', notes: 'Reads and writes pages and databases. Asks you to log in.', colorIcon: { name: 'tabler:brand-notion' }, config: http('https://mcp.notion.com/mcp', { type: 'oauth' }), src: 'https://developers.notion.com/docs/mcp' },
  { toolId: 'linear', name: 'Linear', notes: 'Finds and edits issues and projects. Asks you to log in.', colorIcon: { name: 'tabler:checklist' }, config: http('https://mcp.linear.app/mcp', { type: 'oauth' }), src: 'https://linear.app/docs/mcp' },
  { toolId: 'sentry', name: 'Sentry', notes: 'Looks into errors and traces of your programs. Asks you to log in.', colorIcon: { name: 'tabler:bug' }, config: http('https://mcp.sentry.dev/mcp', { type: 'oauth' }), src: 'https://github.com/getsentry/sentry-mcp' },
]
