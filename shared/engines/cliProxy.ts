/** The coding services whose subscriptions the proxy can use, by the names that users know, in the order of all lists. */
export const CODING_SERVICES = {
  'claude': 'Claude Code',
  'openai': 'Codex',
  'gemini': 'Google Gemini',
  'qwen': 'Qwen Code',
  'iflow': 'iFlow',
  'github-copilot': 'GitHub Copilot',
  'kimi': 'Kimi',
  'antigravity': 'Antigravity',
}

export type CodingService = keyof typeof CODING_SERVICES

/** Further names in the proxy's credential files, and the makers to whom its list of models ascribes those of a service. */
const ALIASES = new Map<string, CodingService>([
  ['codex', 'openai'],
  ['google', 'gemini'],
  ['copilot', 'github-copilot'],
  ['github', 'github-copilot'],
  ['anthropic', 'claude'],
  ['moonshot', 'kimi'],
])

export function findCodingService(name: string): CodingService | undefined {
  const wanted = name.trim().toLowerCase()
  if (wanted.replace(/[^a-z0-9]/g, '').includes('antigravity'))
    return 'antigravity'
  const services = Object.keys(CODING_SERVICES) as CodingService[]
  return ALIASES.get(wanted) ?? services.find(service => service === wanted || CODING_SERVICES[service].toLowerCase() === wanted)
}

export interface ZivuCLIProxyConfig {
  port: number
  /** Holds the credentials of those who are signed in. */
  authDir: string
  /** Of requests that a service has failed to answer. */
  retries: number
  /** Other devices may use the proxy, with its key. */
  enableNetworkAccess: boolean
  captureServiceLogs: boolean
  enableRemoteManagement: boolean
}

export const DEFAULT_ZIVU_CLI_PROXY_CONFIG: ZivuCLIProxyConfig = {
  port: 11464,
  authDir: '',
  retries: 3,
  enableNetworkAccess: false,
  captureServiceLogs: false,
  enableRemoteManagement: false,
}

export interface ZivuCLIProxyServiceInfo {
  isInstalled: boolean
  isRunning: boolean
  /** Whoever needs the proxy waits a moment. */
  isStarting?: true
  serviceVersion: string | null
  /** Those that the installed version can sign in to. */
  supportedAuthServices: CodingService[]
  port: number
  authDir: string
  /** For this machine. */
  endpoint: string
  managementEndpoint: string | null
  /** The machine's address, when other devices may use the proxy. */
  deviceNetworkHost?: string
}

/** One account. What its file holds stays there. */
export interface ZivuCLIProxyAuthService {
  name: string
  providerKey: CodingService
  /** False when its file is damaged. */
  authenticated: boolean
  authFile: string
}

/** What the user needs to go on with a sign-in. */
export interface ZivuCLIProxyDeviceCode {
  /** As the caller has named it. */
  serviceName: string
  /** Empty when opening the address is all. */
  deviceCode: string
  verificationUrl: string | null
}

export interface ZivuCLIProxySignInEnd {
  service: CodingService
  /** Cancelled, expired or refused. One that another has replaced has not failed. */
  hasFailed: boolean
}
