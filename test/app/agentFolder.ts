import type { Page } from 'playwright-core'
import { DEFAULT_VORN_WORKSPACE_ID } from '#ui/core/constants/workspaces.ts'

/** As if the user had chosen the folder for the last agent. Before the page has shown one. */
export function rememberAgentFolder(page: Page, path: string): Promise<void> {
  return page.evaluate(([id, path]) => {
    localStorage.setItem('agentMode.trustedFolders', JSON.stringify([path]))
    localStorage.setItem('agentMode.lastFolders', JSON.stringify({ [id!]: path }))
  }, [DEFAULT_VORN_WORKSPACE_ID, path])
}
