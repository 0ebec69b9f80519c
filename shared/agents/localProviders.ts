import type { LocalAgentId } from './agentIds.ts'

/** How a model server lists its models; "auto" tries what it understands. */
export type LocalApiStyle = 'auto' | 'ollama' | 'openai' | 'anthropic'

/** A model server of the user's that coding agents may use. */
export interface ACPLocalProvider {
  id: string
  name: string
  endpointUrl: string
  apiStyle?: LocalApiStyle
  /** The model for sessions that name none. */
  selectedModelId?: string
}

export interface ACPAgentModelOption {
  /** Empty for the agent's own choice. */
  id: string
  label: string
  description?: string
  isDefault?: boolean
}

export interface ACPLocalProviderState {
  isReachable: boolean
  /** What the server turned out to understand. */
  apiStyle?: LocalApiStyle
  models: ACPAgentModelOption[]
}

export const localAgentIdOf = ({ id }: Pick<ACPLocalProvider, 'id'>): LocalAgentId => `local:${id}`
