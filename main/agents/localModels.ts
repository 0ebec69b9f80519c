/*
 * Picks the model a local agent starts with and puts the server's models in place of the agent's
 * own model option.
 */
import type { ACPConfigOption } from '#shared/agents/configOptions.ts'
import type { ACPAgentModelOption, ACPLocalProvider } from '#shared/agents/localProviders.ts'
import { findConfigOption } from '#shared/agents/configOptions.ts'

export interface LocalModels { current?: string, models: ACPAgentModelOption[] }

/** The model with which a local agent starts. */
export function chooseLocalModel(wanted: string | undefined, { selectedModelId }: ACPLocalProvider, models: ACPAgentModelOption[]): LocalModels {
  // `||` lets an empty string fall through like a missing value. With nothing wanted or selected
  // and models a and b, b being the default, the result is b; without any models it is
  // `undefined`.
  return { models, current: wanted || selectedModelId || models.find(({ isDefault }) => isDefault)?.id || models[0]?.id }
}

/** Claude's program lists its maker's models also when it asks another server. */
export function withLocalModels(options: ACPConfigOption[], { current, models }: LocalModels): ACPConfigOption[] {
  const option: ACPConfigOption = {
    id: 'model',
    name: 'Model',
    category: 'model',
    type: 'select',
    ...current && { currentValue: current },
    options: models.map(({ id, label }) => ({ value: id, name: label })),
  }
  // A listed option is replaced where it stands, which keeps the order; otherwise the new one goes
  // last.
  const listed = findConfigOption(options, 'model')
  return listed ? options.map(other => other === listed ? option : other) : [...options, option]
}
