import type { ImageModel } from 'ai'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { MessageStreamingExtras, StreamingMessageUpdate } from '../call/streamingMessageUpdate.ts'
import { generateImage, NoImageGeneratedError } from 'ai'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useStreamingFlag } from '#ui/core/streamingFlag.ts'
import { mergeModelParams } from '../call/buildCallParams.ts'
import { describeModelError } from '../call/describeModelError.ts'
import { parseProviderOptions, providerOptionsKeyFor } from '../call/modelParams.ts'
import { normalizeTokenUsage } from '../call/normalizeTokenUsage.ts'
import { useLanguageModelsRegistryStore } from '../registry/languageModelsRegistryStore.ts'

export interface ImageGenerationOptions<Extras extends MessageStreamingExtras = MessageStreamingExtras> {
  modelInfo: ModelInfo
  /** Pictures to start from, for models that take them. */
  contextImageDataUrls?: string[]
  /** Without it the client library makes as many calls as it thinks best, all at once; if one fails, the pictures of the others are lost. */
  maxImagesPerCall?: number
  abortSignal?: AbortSignal
  onGenerate?: (update: StreamingMessageUpdate<Extras>) => void
  extras?: Extras
}

interface Answer { finishMessage?: string | null, finishReason?: string | null, promptFeedback?: { blockReason?: string | null, blockReasonMessage?: string | null } | null }

const matching = <T extends string>(value: unknown, pattern: RegExp) => typeof value === 'string' && pattern.test(value) ? value as T : undefined

/** Some models say that they take no pictures; the others are simply given them. */
async function takesImages(model: ImageModel): Promise<boolean> {
  return typeof model === 'string' || !('supportsFileInputs' in model) || await model.supportsFileInputs !== false
}

/** The client library only says that there is no picture; why stands in the service's answer. */
function explain(error: unknown): unknown {
  if (!NoImageGeneratedError.isInstance(error))
    return error
  const answers = error.calls?.flatMap(({ providerMetadata = {} }) => Object.values(providerMetadata) as Answer[]) ?? []
  const reasons = answers.flatMap(({ finishMessage, promptFeedback, finishReason }) => [finishMessage, promptFeedback?.blockReasonMessage, promptFeedback?.blockReason, finishReason === 'STOP' ? undefined : finishReason])
  const reason = reasons.find(Boolean)
  return reason ? new Error(`${error.message} ${reason}`, { cause: error }) : error
}

/** Makes pictures with a model's image side. The flag of the id is that of a model call: a split does one or the other. */
export function useImageGeneration<Extras extends MessageStreamingExtras = MessageStreamingExtras>(requestId: string = generateId()) {
  const isStreaming = useStreamingFlag(requestId)

  async function requestImages(prompt: string, { modelInfo, contextImageDataUrls = [], maxImagesPerCall }: ImageGenerationOptions<Extras>, abortSignal: AbortSignal) {
    const provider = useLanguageModelsRegistryStore().findLanguageModelProvider({ providerId: modelInfo.providerId })
    if (!provider)
      throw new Error(t('modelCall.modelNotFound'))
    const params = mergeModelParams(modelInfo)
    const model = provider.metadata.imageGenerationModel(modelInfo.id, params)
    const key = providerOptionsKeyFor(provider.metadata.providerId)
    const saved = parseProviderOptions(modelInfo.providerOptions)
    const images = contextImageDataUrls.length > 0 && await takesImages(model) ? contextImageDataUrls : []
    return generateImage({
      model,
      prompt: images.length > 0 ? { text: prompt, images } : prompt,
      n: Math.max(1, Math.round(Number(params.n)) || 1),
      maxImagesPerCall,
      size: matching<`${number}x${number}`>(params.size, /^\d+x\d+$/),
      aspectRatio: matching<`${number}:${number}`>(params.aspectRatio, /^\d+:\d+$/),
      seed: params.seed as number | undefined,
      // A call without a picture is paid for all the same.
      maxRetries: params.maxRetries as number | undefined ?? 0,
      providerOptions: (saved && (saved[key] ? saved : { [key]: saved })) as never,
      abortSignal,
    })
  }

  /** Settles when the pictures are there; failures arrive as a report with the status "error". */
  async function start(prompt: string, options: ImageGenerationOptions<Extras>): Promise<void> {
    const { abortSignal, onGenerate, extras } = options
    const stopper = new AbortController()
    const signal = abortSignal ? AbortSignal.any([abortSignal, stopper.signal]) : stopper.signal
    const report = (update: Partial<StreamingMessageUpdate<Extras>> & Pick<StreamingMessageUpdate, 'status'>) => onGenerate?.({ refId: requestId, parts: [], extras, ...update })

    isStreaming.value = true
    let outcome: Parameters<typeof report>[0]
    try {
      report({ status: 'started', stop: () => stopper.abort() })
      const { images, usage } = await requestImages(prompt, options, signal)
      outcome = { status: 'finishedGenerating', files: images, usage: normalizeTokenUsage(usage) }
    }
    catch (error) {
      outcome = { status: 'error', finishReason: 'error', error: describeModelError(explain(error)) }
    }
    finally {
      isStreaming.value = false
    }
    report(signal.aborted ? { status: 'finishedGenerating', finishReason: 'aborted' } : outcome)
  }

  return { start }
}
