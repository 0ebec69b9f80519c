/*
 * Merges a partial change of one model's settings with its stored row, validates the result,
 * writes it and then tells the listeners. The listeners sit in a set shared by the whole module,
 * so each one hears of saves from its registration until its returned function is called. A
 * failure up to the write reaches the caller as an error Result, while a listener's failure is
 * only logged.
 */
import type { LanguageModelConfigRow } from '#ui/data/schema/schema.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { repoFetchOneModelConfig, repoInsertLanguageModelConfig } from '#ui/data/modelConfigs/modelConfigRepository.ts'
import { languageModelConfigInsert } from '#ui/data/modelConfigs/modelConfigs.ts'

type LanguageModelConfigInput = Pick<LanguageModelConfigRow, 'providerId' | 'modelId'> & Partial<Pick<LanguageModelConfigRow, 'value' | 'extras' | 'logo'>>

type ConfigListener = (config: LanguageModelConfigRow) => unknown

const listeners = new Set<ConfigListener>()

/** For a local engine that is started with the saved settings of its models. Nobody waits for it. */
export function onLanguageModelConfigSaved(listener: ConfigListener): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** Saves what the input names and keeps the rest; null clears. */
export function saveLanguageModelConfig(input: LanguageModelConfigInput): Promise<Result<LanguageModelConfigRow>> {
  return Result.from(async () => {
    const { providerId, modelId } = input
    const stored = await repoFetchOneModelConfig({ providerId, modelId })
    // Object.hasOwn tells an explicit null from an absent field: { value: null } clears the value
    // and keeps a stored logo. A field named with undefined also ends as null.
    const valueOf = <K extends 'value' | 'extras' | 'logo'>(field: K) => (Object.hasOwn(input, field) ? input[field] : stored?.[field]) ?? null
    const row = { providerId, modelId, value: valueOf('value'), extras: valueOf('extras'), logo: valueOf('logo') }
    const checked = languageModelConfigInsert.safeParse(row)
    if (!checked.success)
      throw checked.error
    const [saved] = await repoInsertLanguageModelConfig(row)
    if (!saved)
      throw new Error('An unknown error occurred')
    // Each listener has its own Result, so one that throws stops neither the others nor the save.
    for (const listener of listeners)
      void Result.from(() => listener(saved)).then(told => told.isErr && logError('Failed to regenerate model configs after model config save', told.error))
    return saved
  })
}
