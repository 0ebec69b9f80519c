/*
 * Turns the failures of a server listing into troubles for the user, matching them to linked tools
 * by wire id and falling back to that id where no tool matches.
 */
import type { McpServerFailure } from '#shared/channels/tools.ts'
import type { LinkedTool } from './linkedTools.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellTroubles } from './tellTroubles.ts'

export const nameOfServer = (linked: readonly LinkedTool[], toolId: string): string => linked.find(({ wireId }) => wireId === toolId)?.tool.name ?? toolId

/** Names the tools that this reply has to do without, and why. */
export function tellMissingTools(linked: readonly LinkedTool[], failures: readonly McpServerFailure[]): void {
  const troubles = failures.map(({ toolId, message, needsLogin }) => ({
    id: toolId,
    name: nameOfServer(linked, toolId),
    reason: message,
    isToldAgain: needsLogin,
  }))
  // All linked ids count as tried, so a server that works again is forgotten and its next failure
  // is told anew.
  tellTroubles(linked.map(({ wireId }) => wireId), troubles, count => t('toolbox.picker.toolsMissing', {}, count))
}
