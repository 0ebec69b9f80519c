import type { AdapterAgentId } from '#shared/agents/adapters.ts'
import { askCommand } from '#main/shell/system/askCommand.ts'
import { findCommand } from '#main/shell/system/commandOnSearchPath.ts'
import { ADAPTERS } from './adapterCatalogue.ts'

const LOOK_LIMIT_MS = 5000
const REGISTRY_LIMIT_MS = 15_000
/** The first start of an adapter brings up to 250 MB. */
const DOWNLOAD_LIMIT_MS = 15 * 60_000

/** Not every version runs on Windows, so there the user may name another package for Claude. */
function chosenPackage(agentId: AdapterAgentId) {
  return process.platform === 'win32' && agentId === 'claude' ? process.env.VORN_CLAUDE_WINDOWS_NPX_PACKAGE_SPEC?.trim() : undefined
}

/** Why the user's machine cannot run an adapter by npx; nothing when it can. */
export async function findNpxProblem(agentId: AdapterAgentId, env: NodeJS.ProcessEnv): Promise<string | undefined> {
  if (!await findCommand('npx', env))
    return 'Node.js with npx is not available'
  const { minimumNodeMajor } = ADAPTERS[agentId]
  // A package that the user has named may need another version of Node.
  if (!minimumNodeMajor || chosenPackage(agentId))
    return undefined
  const { stdout } = await askCommand('node', ['--version'], { env, timeout: LOOK_LIMIT_MS }).catch(() => ({ stdout: '' }))
  const major = Number.parseInt(stdout.trim().replace(/^v/i, ''))
  return major >= minimumNodeMajor
    ? undefined
    : `Node.js ${minimumNodeMajor} or newer is required; detected ${major ? `version ${major}` : 'an unknown version'}`
}

/**
 * Three ways to name the newest version. npm keeps a folder for each, and cannot mend one in which a download broke off
 * or npm was killed, so the next way fetches all anew. What the last one has brought is never renewed.
 */
const TAGS = ['@latest', '', '@x']
export const MOST_FAILURES = TAGS.length - 1

/** `failures`: how often the adapter was damaged. */
export function npxCommand(agentId: AdapterAgentId, failures = 0) {
  return {
    command: 'npx',
    args: [chosenPackage(agentId) || `${ADAPTERS[agentId].npmPackage}${TAGS[failures]}`],
    // Without a network npm would try for more than a minute before it takes the copy that it has kept. The
    // agent's own commands get these settings, too, so npm still tries again.
    env: { npm_config_yes: 'true', npm_config_fetch_retry_mintimeout: '1000', npm_config_fetch_retry_maxtimeout: '1000' },
    startLimitMs: DOWNLOAD_LIMIT_MS,
  }
}

/** The newest version in the registry; nothing when that cannot be asked. */
export async function readNewestVersion(agentId: AdapterAgentId, env: NodeJS.ProcessEnv): Promise<string | undefined> {
  const { stdout } = await askCommand('npm', ['view', npxCommand(agentId).args[0]!, 'version'], { env, timeout: REGISTRY_LIMIT_MS }).catch(() => ({
    stdout: '',
  }))
  return stdout.trim() || undefined
}
