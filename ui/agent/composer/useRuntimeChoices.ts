import { computed } from 'vue'
import { deriveACPCurrentModelId, deriveACPCurrentReasoningValue, deriveACPModelOptions, findConfigOption, flattenACPConfigOptionChoices } from '#shared/agents/configOptions.ts'
import { useAgentsStore } from '../agents/useAgentsStore.ts'
import { useAgentModeStore } from '../session/useAgentModeStore.ts'

/** What can be chosen for a split's agent: of its session, else as the agent was found before there is one. */
export function useRuntimeChoices(splitId: string) {
  const agents = useAgentsStore()
  const agent = useAgentModeStore(splitId)
  const agentId = computed(() => agent.setup.agentId ?? '')
  const options = computed(() => agent.currentSession?.configOptions ?? agents.getCachedConfigOptionsForAgent(agentId.value))
  const models = computed(() => {
    const offered = deriveACPModelOptions(options.value)
    return offered.length > 0 ? offered : agents.availableAgents.find(({ id }) => id === agentId.value)?.models ?? []
  })
  const modelId = computed(() => agent.setup.modelId ?? deriveACPCurrentModelId(options.value))
  const reasoning = computed(() => String(agent.setup.reasoning ?? deriveACPCurrentReasoningValue(options.value) ?? ''))
  const efforts = computed(() => flattenACPConfigOptionChoices(findConfigOption(options.value, 'reasoning')?.options).map(({ value, name }) => ({ id: String(value), label: name })))

  return {
    models,
    modelId,
    model: computed(() => models.value.find(({ id }) => id === modelId.value)),
    efforts,
    reasoning,
    effort: computed(() => efforts.value.find(({ id }) => id === reasoning.value)),
  }
}
