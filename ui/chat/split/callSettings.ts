/*
 * Picks the call settings out of a model info and fills its gaps from those saved for the same
 * provider and model. Failed fetches come back as a `Result`.
 */
import type { ModelCallSettings, ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { Result } from '#ui/core/result.ts'
import { fetchLanguageModelConfig } from '#ui/data/modelConfigs/modelConfigs.ts'

export const CALL_SETTINGS = ['modelParams', 'advancedModelParams', 'providerOptions', 'thinkingConfig'] as const

export function pickCallSettings(settings: ModelCallSettings | null | undefined): ModelCallSettings {
  // Unset entries are dropped, not copied as null, so that spreading the outcome never erases a
  // saved value.
  return Object.fromEntries(CALL_SETTINGS.flatMap(name => settings?.[name] ? [[name, settings[name]]] : []))
}

export const isCompleteModelInfo = (info: ModelInfo): boolean => CALL_SETTINGS.every(name => info[name])

export async function fetchSavedCallSettings({ id, providerId }: Pick<ModelInfo, 'id' | 'providerId'>): Promise<Result<ModelCallSettings>> {
  return (await fetchLanguageModelConfig({ providerId, modelId: id })).map(config => pickCallSettings(config?.value))
}

/** What the model info leaves open comes from the settings saved for its model. */
export async function completeModelInfo(info: ModelInfo): Promise<Result<ModelInfo>> {
  if (isCompleteModelInfo(info))
    return Result.ok(info)
  // The later spread wins: with `thinkingConfig` set in `info` and `modelParams` null, the first
  // stays and the second comes from `saved`.
  return (await fetchSavedCallSettings(info)).map(saved => ({ ...info, ...saved, ...pickCallSettings(info) }))
}

type NamedModel = Pick<ModelInfo, 'id' | 'providerId'> | null | undefined
/**
 * Two missing models count as the same, also null and undefined.
 */
export const isSameModel = (a: NamedModel, b: NamedModel): boolean => a?.id === b?.id && a?.providerId === b?.providerId
