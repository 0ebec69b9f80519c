import type { Page } from 'playwright-core'
import { DEFAULT_VORN_WORKSPACE_ID } from '#ui/data/workspaces/workspacePaths.ts'

/** Lets the next agent start in the folder, as if the user had chosen it for the last. Call this before the page shows an agent. */
export function rememberAgentFolder(page: Page, path: string): Promise<void> {
  return page.evaluate(([id, path]) => {
    localStorage.setItem('agentMode.trustedFolders', JSON.stringify([path]))
    localStorage.setItem('agentMode.lastFolders', JSON.stringify({ [id!]: path }))
  }, [DEFAULT_VORN_WORKSPACE_ID, path])
}
