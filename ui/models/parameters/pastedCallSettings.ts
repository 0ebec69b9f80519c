/*
 * Turns clipboard text into call settings, or into an error that says which part is unusable. The
 * checks go from the whole to its parts: an object, a known name, then a record under each name.
 * Only after that are the model parameters normalised.
 */
import type { Result as Outcome } from '#ui/core/result.ts'
import type { ModelCallSettings } from '#ui/data/schema/modelInfo.ts'
import { isRecord } from '#shared/isRecord.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { normalizeModelParams } from '../call/request/modelParams.ts'

const PARTS = {
  modelParams: 'model params',
  advancedModelParams: 'model advanced params',
  providerOptions: 'provider options',
  thinkingConfig: 'thinking config',
}

/** The settings of a model call as another program, or this one, wrote them down. What is not named is emptied. */
export function readPastedCallSettings(text: string): Outcome<ModelCallSettings> {
  const pasted = tryParseJson(text)
  if (typeof pasted !== 'object' || pasted === null)
    return Result.err(new Error('Invalid JSON in clipboard'))
  const names = Object.keys(pasted)
  // An object without any names passes and empties everything. Unknown names are refused only when
  // no known one stands beside them.
  if (names.length > 0 && !names.some(name => Object.hasOwn(PARTS, name)))
    return Result.err(new Error('No model params in clipboard'))
  const settings = pasted as Record<keyof typeof PARTS, unknown>
  for (const [key, name] of Object.entries(PARTS)) {
    // A null part counts as absent, so it is emptied instead of being refused as no record.
    const part = settings[key as keyof typeof PARTS] ?? undefined
    if (part !== undefined && !isRecord(part))
      return Result.err(new Error(`Invalid ${name}`))
  }
  const { modelParams, advancedModelParams, providerOptions, thinkingConfig } = settings as ModelCallSettings
  return Result.ok({
    modelParams: normalizeModelParams(modelParams ?? {}),
    advancedModelParams: advancedModelParams ?? undefined,
    providerOptions: providerOptions ?? undefined,
    thinkingConfig: thinkingConfig ?? undefined,
  })
}
