import type { KnownConfigOption } from '#shared/agents/configOptions.ts'
import type { AgentClient } from '../connectAgent.ts'
import { deriveACPCurrentModelId, deriveACPCurrentReasoningValue, findConfigOption, flattenACPConfigOptionChoices } from '#shared/agents/configOptions.ts'
import { ASK_MODE_ID, mapToAgentMode } from '#shared/agents/sessionModes.ts'
import { ACPError } from '../acpError.ts'

/**
 * Some agents begin in a mode that decides without the user, and forget the chosen mode when they load a
 * session. A mode that is no longer offered is replaced by the one that asks. Answers why the mode could not
 * be set.
 */
export async function chooseFirstMode(client: AgentClient, sessionId: string, wanted: string | undefined): Promise<string | undefined> {
  const { availableModes } = client.session(sessionId)!
  const asking = mapToAgentMode(availableModes, ASK_MODE_ID)
  const modeId = wanted && (!asking || mapToAgentMode(availableModes, wanted)) ? wanted : asking
  if (!modeId)
    return undefined
  return client.setMode({ sessionId, modeId }).then(() => undefined, (error: Error) => error.message)
}

const readers = { model: deriveACPCurrentModelId, reasoning: deriveACPCurrentReasoningValue }

export async function setOption(client: AgentClient, sessionId: string, known: Exclude<KnownConfigOption, 'mode'>, value: string): Promise<void> {
  const options = () => client.session(sessionId)!.configOptions
  const option = findConfigOption(options(), known)
  const choices = flattenACPConfigOptionChoices(option?.options)
  if (!option || (known === 'reasoning' && choices.length > 0 && !choices.some(choice => String(choice.value) === value)))
    throw new ACPError('SESSION_ERROR', `This agent does not offer the ${known === 'model' ? 'model' : 'reasoning level'} "${value}"`, { recoverable: true })
  await client.setConfigOption({ sessionId, configId: option.id, value })
  // Some agents choose another value, without an error.
  const current = readers[known](options())
  if (current !== value)
    throw new ACPError('SESSION_ERROR', `The agent has taken "${current ?? 'nothing'}" in place of "${value}"`, { recoverable: true })
}
