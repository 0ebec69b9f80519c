import type { ToolRow } from '#ui/data/schema/schema.ts'
import type { ToolOAuthState } from '../../servers/toolLogins.ts'
import { usePelloreStore } from '../../servers/pelloreStore.ts'
import { buildHttpServerConfig, isHttpTool } from '../../servers/serverConfig.ts'

const STALE_AFTER_MS = 30_000
export type AuthorizableTool = Pick<ToolRow, 'toolId' | 'config'>

/** How far the logins of tools are, as far as it is known. */
export function useToolOAuthState() {
  const { oauthStates, oauthCheck } = usePelloreStore()

  /** Asks the server for a tool that nobody has asked about lately. What fails changes nothing. */
  async function checkAndRefreshAuthState({ toolId, config }: AuthorizableTool): Promise<void> {
    const known = oauthStates[toolId]
    if (isHttpTool(config) && (!known || known.url !== config.url || Date.now() - known.lastChecked > STALE_AFTER_MS))
      await oauthCheck(buildHttpServerConfig({ toolId, config }))
  }

  return {
    oauthStates,
    authStateForTool: ({ toolId }: AuthorizableTool): ToolOAuthState => oauthStates[toolId]?.state ?? 'unauthorized',
    checkAndRefreshAuthState,
  }
}
