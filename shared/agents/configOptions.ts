/** What a setting of a session may be set to. */
export type ACPConfigValue = string | number | boolean | null

export interface ACPConfigOptionChoice { value: ACPConfigValue, name: string, description?: string }
export interface ACPConfigOptionChoiceGroup { group: string, name: string, options: ACPConfigOptionChoice[] }

/** A setting that an agent offers for a session, such as its model. */
export interface ACPConfigOption {
  id: string
  name: string
  category?: string
  description?: string
  type: string
  currentValue?: ACPConfigValue
  options?: (ACPConfigOptionChoice | ACPConfigOptionChoiceGroup)[]
  /** Of the setting for the model: the reasoning levels of each model, where the agent lists them. */
  levelsByModel?: Record<string, ACPConfigOptionChoice[]>
}

/** The settings that the program itself knows; agents differ in how they mark them. */
const KNOWN_OPTIONS = {
  model: { category: 'model', ids: ['model'] },
  reasoning: { category: 'thought_level', ids: ['thought_level', 'model_reasoning_effort', 'reasoning_effort', 'reasoning'] },
  mode: { category: 'mode', ids: ['mode'] },
}

export type KnownConfigOption = keyof typeof KNOWN_OPTIONS

export function findConfigOption(options: readonly ACPConfigOption[], known: KnownConfigOption): ACPConfigOption | undefined {
  const { category, ids } = KNOWN_OPTIONS[known]
  return options.find(option => option.category?.toLowerCase() === category) ?? options.find(option => ids.includes(option.id.toLowerCase()))
}

export function flattenACPConfigOptionChoices(choices: ACPConfigOption['options'] = []): ACPConfigOptionChoice[] {
  return choices.flatMap(choice => 'group' in choice ? choice.options : [choice])
}

const currentText = (option: ACPConfigOption | undefined) => option?.currentValue == null ? null : String(option.currentValue).trim() || null

export function deriveACPModelOptions(options: readonly ACPConfigOption[]): { id: string, label: string, description?: string }[] {
  return flattenACPConfigOptionChoices(findConfigOption(options, 'model')?.options)
    .map(({ value, name, description }) => ({ id: String(value ?? ''), label: name, ...description && { description } }))
}

export const deriveACPCurrentModelId = (options: readonly ACPConfigOption[]): string | null => currentText(findConfigOption(options, 'model'))

export const deriveACPCurrentReasoningValue = (options: readonly ACPConfigOption[]): string | null => currentText(findConfigOption(options, 'reasoning'))
