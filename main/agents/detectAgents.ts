/*
 * Reports for each known agent whether its command can be found and which version it prints. One
 * environment is built per detection and shared by the checks, which run side by side. Failure to
 * get a version becomes a warning on that agent, so it does not spoil the results of the others.
 */
import type { ACPAgentId } from '#shared/agents/agentIds.ts'
import type { ACPAgentInfo } from '#shared/channels/agents.ts'
import type { DesktopLogger } from '../shell/log/desktopLogger.ts'
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { ACP_AGENT_IDS } from '#shared/agents/agentIds.ts'
import { resolveCommandPath } from '../shell/system/commandPaths.ts'
import { ACP_AGENT_CONFIGS } from './agentCatalogue.ts'
import { buildACPCommandEnv } from './connection/agentEnvironment.ts'

/** Some load all of themselves first, and all are asked at once. */
const VERSION_LIMIT_MS = 15_000

/**
 * "tool v1.2.3-beta.1" gives "1.2.3-beta.1" and "1.2" is enough, but a lone "7" gives undefined.
 */
export const parseVersion = (output: string): string | undefined => /v?(\d+\.\d+(?:\.\d+)?(?:-[\w.]+)?)/i.exec(output)?.[1]

async function detectAgent(id: ACPAgentId, env: NodeJS.ProcessEnv): Promise<ACPAgentInfo> {
  const { name, detectCommand } = ACP_AGENT_CONFIGS[id]
  if (!await resolveCommandPath(detectCommand, env))
    return { id, name, isInstalled: false, warnings: [] }
  const warn = (message: string): ACPAgentInfo => ({ id, name, isInstalled: true, warnings: [{ type: 'version_detection_failed', message }] })
  try {
    // On Windows, commands installed by npm are batch scripts, which `execFile` cannot start
    // without a shell. A timeout or a failing exit code rejects and ends in the catch below.
    const { stdout } = await promisify(execFile)(detectCommand, ['--version'], { env, timeout: VERSION_LIMIT_MS, shell: process.platform === 'win32' })
    const version = parseVersion(stdout)
    // Printing nothing passes without a warning and leaves the version undefined; only text
    // without a recognizable version warns.
    return version || !stdout.trim() ? { id, name, isInstalled: true, version, warnings: [] } : warn('Version format not recognized. Agent may still work.')
  }
  catch {
    return warn('Could not determine version. Agent may not be properly configured.')
  }
}

/** Looks for coding agents on the user's search path, once. */
export function createAgentDetector(log: DesktopLogger) {
  let detection: Promise<ACPAgentInfo[]> | undefined

  async function detect() {
    const env = await buildACPCommandEnv(log)
    return Promise.all(ACP_AGENT_IDS.map(id => detectAgent(id, env)))
  }

  return (forceRefresh = false): Promise<ACPAgentInfo[]> => {
    // The promise is stored before it settles, so calls made during a detection share it.
    if (!detection || forceRefresh)
      detection = detect()
    return detection
  }
}
