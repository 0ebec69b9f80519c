/*
 * Finds the current model in a session's config options and the label that the options list for
 * it.
 */
import type { ACPSessionInfo } from '#shared/channels/agents.ts'
import { deriveACPCurrentModelId, deriveACPModelOptions } from '#shared/agents/configOptions.ts'

/** Under which model and name a reply is kept. */
export function modelOfSession({ configOptions }: Pick<ACPSessionInfo, 'configOptions'>): { modelId: string | null, modelName: string | null } {
  const modelId = deriveACPCurrentModelId(configOptions)
  // An id that no option carries stands in as its own name.
  return { modelId, modelName: deriveACPModelOptions(configOptions).find(({ id }) => id === modelId)?.label ?? modelId }
}
