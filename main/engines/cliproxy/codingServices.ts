import type { CodingService } from '#shared/engines/cliProxy.ts'
import { CODING_SERVICES } from '#shared/engines/cliProxy.ts'

const ORDER = Object.keys(CODING_SERVICES) as CodingService[]

/** By which option the proxy signs in. */
export const LOGIN_FLAGS: Record<CodingService, string> = {
  'claude': '--claude-login',
  'openai': '--codex-login',
  'gemini': '--login',
  'qwen': '--qwen-login',
  'iflow': '--iflow-login',
  'github-copilot': '--github-copilot-login',
  'kimi': '--kimi-login',
  'antigravity': '--antigravity-login',
}

/** These want a code typed into their page. */
export const usesDeviceCode = (service: CodingService): boolean => service === 'kimi' || service === 'github-copilot'

/** The first version of the proxy that no longer signs in to a service. All versions know the other services. */
const DROPPED_IN: Partial<Record<CodingService, string>> = { 'gemini': '7.2.20', 'qwen': '6.9.26', 'iflow': '6.9.28', 'github-copilot': '6.9.24' }

const compareVersions = (a: string, b: string) => a.localeCompare(b, 'en', { numeric: true })

/** The services that the proxy's help lists. If it lists none, the version tells, if there is one. */
export function supportedServices(help = '', version?: string | null): CodingService[] {
  const flags = Array.from(help.matchAll(/^\s*-([a-z0-9](?:[a-z0-9-]*[a-z0-9])?)/gim), ([, flag]) => `--${flag!.toLowerCase()}`)
  if (flags.length > 0)
    return ORDER.filter(service => flags.includes(LOGIN_FLAGS[service]))
  const [known] = /^\d+\.\d+\.\d+/.exec(version?.trim().replace(/^v/i, '') ?? '') ?? []
  return ORDER.filter((service) => {
    const end = DROPPED_IN[service]
    return !end || (known !== undefined && compareVersions(known, end) < 0)
  })
}
