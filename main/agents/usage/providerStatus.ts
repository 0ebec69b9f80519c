import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProviderStatusResult, UsageAgentId } from '#shared/agents/accountUsage.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import { readCodexUsage } from './codexUsage.ts'
import { readGeminiUsage } from './geminiUsage.ts'
import { UsageError } from './usageService.ts'

const readers = { codex: readCodexUsage, gemini: readGeminiUsage }

/** What is left of the subscriptions with which the user is signed in at coding agents. */
export function createProviderStatus(log: DesktopLogger) {
  const running = new Map<UsageAgentId, Promise<IpcStatusResult<ProviderStatusResult>>>()

  async function read(agentId: UsageAgentId): Promise<IpcStatusResult<ProviderStatusResult>> {
    try {
      const { result, failure } = await readers[agentId](log)
      return failure ? { status: failure.status, message: failure.message, data: result } : { status: 200, data: result }
    }
    catch (error) {
      log.warn(`The usage of ${agentId} cannot be read:`, (error as Error).message)
      return { status: error instanceof UsageError ? error.status : 500, message: (error as Error).message }
    }
  }

  return async (agentId: UsageAgentId): Promise<IpcStatusResult<ProviderStatusResult>> => {
    if (!Object.hasOwn(readers, agentId))
      return { status: 400, message: `Unsupported provider: ${agentId}` }
    // The stored login can be renewed only once, so calls at the same time share one request.
    const answer = running.get(agentId) ?? read(agentId).finally(() => running.delete(agentId))
    running.set(agentId, answer)
    return answer
  }
}
