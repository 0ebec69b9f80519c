import type { ModelOfProvider } from './modelConfigRepository.ts'
import { z } from 'zod'
import { Result } from '#ui/core/result.ts'
import { THINKING_EFFORTS } from '../schema/modelInfo.ts'
import { findModelConfig } from './modelConfigRepository.ts'

const openRecord = z.record(z.string(), z.unknown())

/** What a config must be before it is saved. */
export const languageModelConfigInsert = z.object({
  id: z.string().optional(),
  providerId: z.string(),
  modelId: z.string(),
  value: z.object({
    modelParams: openRecord.optional(),
    advancedModelParams: openRecord.optional(),
    providerOptions: openRecord.optional(),
    thinkingConfig: z.object({
      thinkingEffort: z.enum(THINKING_EFFORTS),
      thinkingDisplay: z.enum(['summarized', 'omitted']).optional(),
    }).optional(),
  }).nullish(),
  extras: openRecord.nullish(),
  logo: z.string().nullish(),
})

/** The saved settings of one model, or nothing when none are saved. */
export const fetchLanguageModelConfig = (model: ModelOfProvider) => Result.from(() => findModelConfig(model))
