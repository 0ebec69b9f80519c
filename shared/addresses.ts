/**
 * Every outside service that the program calls by itself. A company or a test can change an address by the
 * variable ZIDEZAREZI_ADDRESS_<NAME>, for instance ZIDEZAREZI_ADDRESS_TRANSLATIONS.
 */
const addresses = {
  /** One JSON file for each language. */
  translations: 'https://translations.zidezarezi.example/locales',
  /** Model catalogue, prices, update tracks. */
  assets: 'https://assets.zidezarezi.example',
  /** Teams, shared providers and artifacts. */
  accountApi: 'https://account.zidezarezi.example/api',
  /** The handbook that the Help menu opens. */
  documentation: 'https://docs.zidezarezi.example',
  /** What is new in each version. */
  changelog: 'https://zidezarezi.example/changelog',
  /** The maker's own web site. */
  website: 'https://zidezarezi.example',
  /** The maker in social media; the last part is the handle. */
  socialProfile: 'https://social.zidezarezi.example/@zidezarezi',
  /** Where one gets the server product. */
  halyx: 'https://halyx.zidezarezi.example',
  /** The server product itself, which runs on the user's machine. */
  halyxServer: 'http://127.0.0.1:47300',
  /** The program in a browser. */
  webApp: 'https://app.zidezarezi.example',
  /** Videos with their transcripts. */
  youTube: 'https://www.youtube.com',
  youTubePictures: 'https://i.ytimg.com',
  /** Search engines whose result pages are read, below /search. */
  googleSearch: 'https://www.google.com',
  braveSearch: 'https://search.brave.com',
  ecosiaSearch: 'https://www.ecosia.org',
  braveSearchApi: 'https://api.search.brave.com',
  /** Further services that search the web, each with a key of the user's. */
  tavilyApi: 'https://api.tavily.com',
  exaApi: 'https://api.exa.ai',
  googleSearchApi: 'https://customsearch.googleapis.com',
  ollamaCloud: 'https://ollama.com',
  jinaSearch: 'https://s.jina.ai',
  /** Pages as text. */
  jinaReader: 'https://r.jina.ai',
  /** Ranks search results by how well they answer. */
  jinaApi: 'https://api.jina.ai',
  /** Jina's own site, where users get a key. */
  jina: 'https://jina.ai',
  /** Public models; here those that make embeddings on the device. */
  modelHub: 'https://huggingface.co',
  /** The models that Ollama offers. */
  ollamaLibrary: 'https://ollama.com',
  /** The engine MLX for Macs with Apple Silicon: its archive, and beside it the archive's digest. */
  mlxEngine: 'https://assets.zidezarezi.example/app/mlx',
  /** The program that makes this machine reachable from outside: its newest release. */
  tunnelProgram: 'https://api.github.com/repos/cloudflare/cloudflared/releases/latest',
  /** Where coding agents' logins are renewed, and what is left of their subscriptions. */
  openAiLogin: 'https://auth.openai.com',
  codexUsage: 'https://chatgpt.com',
  googleLogin: 'https://oauth2.googleapis.com',
  geminiUsage: 'https://cloudcode-pa.googleapis.com',
  /** Public repositories with skills: what they hold, and their files as they are. */
  gitHubApi: 'https://api.github.com',
  gitHubFiles: 'https://raw.githubusercontent.com',
}

export type AddressName = keyof typeof addresses
export type AddressOverrides = Partial<Record<AddressName, string>>

const names = Object.keys(addresses) as AddressName[]
const variableOf = (name: AddressName) => `ZIDEZAREZI_ADDRESS_${name.replace(/[A-Z]/g, letter => `_${letter}`).toUpperCase()}`

export function readAddressOverrides(env: Record<string, string | undefined>): AddressOverrides {
  return Object.fromEntries(names.flatMap(name => env[variableOf(name)] ? [[name, env[variableOf(name)]]] : []))
}

let overrides: AddressOverrides = {}

export function overrideAddresses(next: AddressOverrides): void {
  overrides = next
}

/** False for a service that does not exist yet: its address only holds the place. */
export const hasAddress = (name: AddressName): boolean => !URL.parse(addressOf(name))?.hostname.endsWith('.example')

/** The service's base address, without a slash at its end. */
export const addressOf = (name: AddressName): string => (overrides[name] ?? addresses[name]).replace(/\/+$/, '')
