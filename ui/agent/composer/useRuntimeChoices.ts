import { computed } from 'vue'
import { deriveACPCurrentModelId, deriveACPCurrentReasoningValue, deriveACPModelOptions, findConfigOption, flattenACPConfigOptionChoices } from '#shared/agents/configOptions.ts'
import { useAgentsStore } from '../agents/useAgentsStore.ts'
import { useAgentModeStore } from '../session/useAgentModeStore.ts'

/** A wish counts as long as it is offered, or nobody knows yet what is. */
function offered<T extends string | number>(wish: T | null, choices: readonly { id: string }[]): T | undefined {
  return wish !== null && (choices.length === 0 || choices.some(({ id }) => id === String(wish))) ? wish : undefined
}

/** What can be chosen for a split's agent: of its session, else as the agent was found before there is one. */
export function useRuntimeChoices(splitId: string) {
  const agents = useAgentsStore()
  const agent = useAgentModeStore(splitId)
  const agentId = computed(() => agent.setup.agentId ?? '')
  const options = computed(() => agent.currentSession?.configOptions ?? agents.getCachedConfigOptionsForAgent(agentId.value))
  const models = computed(() => {
    const ofSession = deriveACPModelOptions(options.value)
    return ofSession.length > 0 ? ofSession : agents.availableAgents.find(({ id }) => id === agentId.value)?.models ?? []
  })
  const modelId = computed(() => offered(agent.setup.modelId, models.value) ?? deriveACPCurrentModelId(options.value))
  /** The agent's own setting knows only the levels of its current model. */
  const efforts = computed(() => {
    const isOther = modelId.value !== deriveACPCurrentModelId(options.value)
    const ofOther = isOther ? findConfigOption(options.value, 'model')?.levelsByModel?.[modelId.value ?? ''] : undefined
    const levels = ofOther ?? flattenACPConfigOptionChoices(findConfigOption(options.value, 'reasoning')?.options)
    return levels.map(({ value, name }) => ({ id: String(value), label: name }))
  })
  const reasoning = computed(() => String(offered(agent.setup.reasoning, efforts.value) ?? deriveACPCurrentReasoningValue(options.value) ?? ''))

  return {
    models,
    modelId,
    model: computed(() => models.value.find(({ id }) => id === modelId.value)),
    efforts,
    reasoning,
    effort: computed(() => efforts.value.find(({ id }) => id === reasoning.value)),
  }
}
