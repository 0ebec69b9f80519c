import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { Result } from '#ui/core/result.ts'
import { fetchLanguageModelConfig } from '#ui/data/modelConfigs/modelConfigs.ts'
import { saveLanguageModelConfig } from '../records/languageModelConfigs.ts'

/** A llama.cpp server starts each model with the size that is saved for it; a request cannot change it. */
export function saveContextSize({ id: modelId, providerId }: Pick<ModelInfo, 'id' | 'providerId'>, numCtx: unknown): Promise<Result<unknown>> {
  return Result.from(async () => {
    const value = (await fetchLanguageModelConfig({ providerId, modelId })).unwrap()?.value
    if (value?.modelParams?.numCtx !== numCtx)
      await Result.orThrow(saveLanguageModelConfig({ providerId, modelId, value: { ...value, modelParams: { ...value?.modelParams, numCtx } } }))
  })
}
