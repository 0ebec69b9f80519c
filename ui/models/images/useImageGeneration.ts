import type { GeneratedFile, ImageModel, ImageModelUsage } from 'ai'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { MessageStreamingExtras, StreamingMessageUpdate } from '../call/reply/streamingMessageUpdate.ts'
import { APICallError, generateImage, NoImageGeneratedError } from 'ai'
import { untilAborted } from '#shared/untilAborted.ts'
import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { askWhenFree } from '../call/refusals/askWhenFree.ts'
import { describeModelError } from '../call/refusals/describeModelError.ts'
import { normalizeTokenUsage } from '../call/reply/normalizeTokenUsage.ts'
import { mergeModelParams } from '../call/request/buildCallParams.ts'
import { parseProviderOptions, providerOptionsKeyFor } from '../call/request/modelParams.ts'
import { isCloseBy } from '../providers/isCloseBy.ts'
import { useLanguageModelsRegistryStore } from '../registry/languageModelsRegistryStore.ts'

export interface ImageGenerationOptions<Extras extends MessageStreamingExtras = MessageStreamingExtras> {
  modelInfo: ModelInfo
  /** Pictures to start from, for models that take them. */
  contextImageDataUrls?: string[]
  /** Makes one call for this many pictures, however many come. Otherwise calls follow each other until all are there: if one fails, the pictures of the others are kept. */
  maxImagesPerCall?: number
  abortSignal?: AbortSignal
  /** Gets the pictures of a call that the user has stopped but pays for all the same; none if it fails. */
  takeLate?: (late: Promise<GeneratedFile[]>, giveUp: () => void) => void
  onGenerate?: (update: StreamingMessageUpdate<Extras>) => void
  extras?: Extras
}

interface Answer {
  finishMessage?: string | null
  finishReason?: string | null
  promptFeedback?: { blockReason?: string | null, blockReasonMessage?: string | null } | null
}

const matching = <T extends string>(value: unknown, pattern: RegExp) => typeof value === 'string' && pattern.test(value) ? value as T : undefined

/** Some models say that they take no pictures; the others are simply given them. */
async function takesImages(model: ImageModel): Promise<boolean> {
  return typeof model === 'string' || !('supportsFileInputs' in model) || await model.supportsFileInputs !== false
}

async function mostPerCall(model: ImageModel): Promise<number> {
  if (typeof model === 'string')
    return 1
  const { maxImagesPerCall, modelId } = model
  return (typeof maxImagesPerCall === 'function' ? await maxImagesPerCall({ modelId }) : maxImagesPerCall) ?? 1
}

/** Many servers draw from text alone, and don't know the address for pictures. Such an answer costs nothing. */
const hasNoEdits = (error: unknown): boolean => APICallError.isInstance(error) && [404, 405, 501].includes(error.statusCode ?? 0)

/** When a stopped call fails, the user need not know. */
function noneCame(error: unknown): [] {
  logWarn('A picture that was stopped did not come', error)
  return []
}

function addUsage(sum: ImageModelUsage | undefined, next: ImageModelUsage): ImageModelUsage {
  const add = (key: keyof ImageModelUsage) => sum?.[key] === undefined ? next[key] : sum[key] + (next[key] ?? 0)
  return { inputTokens: add('inputTokens'), outputTokens: add('outputTokens'), totalTokens: add('totalTokens') }
}

/** The client library only says that there is no picture; the service's answer says why. */
function explain(error: unknown): unknown {
  if (!NoImageGeneratedError.isInstance(error))
    return error
  const answers = error.calls?.flatMap(({ providerMetadata = {} }) => Object.values(providerMetadata) as Answer[]) ?? []
  const reasons = answers.flatMap(({ finishMessage, promptFeedback, finishReason }) => [
    finishMessage,
    promptFeedback?.blockReasonMessage,
    promptFeedback?.blockReason,
    finishReason === 'STOP' ? undefined : finishReason,
  ])
  const reason = reasons.find(Boolean)
  return reason ? new Error(`${error.message} ${reason}`, { cause: error }) : error
}

/** Makes pictures with a model. Model calls with the same id share the flag: a split does one or the other. */
export function useImageGeneration<Extras extends MessageStreamingExtras = MessageStreamingExtras>(requestId: string = generateId()) {
  const isStreaming = useStreamingFlag(requestId)

  /** Yields the answer of each call, one after the other. */
  async function* requestImages(
    prompt: string,
    { modelInfo, contextImageDataUrls = [], maxImagesPerCall, takeLate, extras }: ImageGenerationOptions<Extras>,
    signal: AbortSignal,
  ) {
    const registry = useLanguageModelsRegistryStore()
    await untilAborted(registry.untilProviderMoved(modelInfo.providerId), signal)
    const provider = registry.findLanguageModelProvider({ providerId: modelInfo.providerId })
    if (!provider)
      throw new Error(t('modelCall.modelNotFound'))
    const params = mergeModelParams(modelInfo)
    const model = provider.metadata.imageGenerationModel(modelInfo.id, params)
    const key = providerOptionsKeyFor(provider.metadata.providerId)
    const saved = parseProviderOptions(modelInfo.providerOptions)
    const options = (saved?.[key] ? saved : saved && { [key]: saved }) as Record<string, object> | undefined
    // Pictures are priced by their quality. Other parameters are meant for talking, and vendors would refuse them.
    const providerOptions = params.quality ? { ...options, [key]: { quality: params.quality, ...options?.[key] } } : options
    let images = contextImageDataUrls.length > 0 && await takesImages(model) ? contextImageDataUrls : []
    const isPaidAnyway = () => !isCloseBy(provider.metadata)
    const request = (n: number, abortSignal: AbortSignal) => generateImage({
      model,
      prompt: images.length > 0 ? { text: prompt, images } : prompt,
      n,
      maxImagesPerCall: n,
      size: matching<`${number}x${number}`>(params.size, /^\d+x\d+$/),
      aspectRatio: matching<`${number}:${number}`>(params.aspectRatio, /^\d+:\d+$/),
      seed: params.seed as number | undefined,
      // A call without a picture is paid for all the same.
      maxRetries: params.maxRetries as number | undefined ?? 0,
      providerOptions: providerOptions as never,
      abortSignal,
    })

    async function call(n: number): ReturnType<typeof request> {
      const own = new AbortController()
      // `signal` and not `own.signal`: a stopped call may come to its end, but no new one may begin.
      const answer = askWhenFree(() => request(n, own.signal), signal, extras?.streamingNode?.id)
      try {
        return await untilAborted(answer, signal)
      }
      catch (error) {
        if (signal.aborted && takeLate && isPaidAnyway())
          takeLate(answer.then(({ images }) => images, noneCame), () => own.abort())
        else
          own.abort()
        if (signal.aborted || images.length === 0 || !hasNoEdits(error))
          throw error
        images = []
        const answerToText = await call(n)
        useAppToast().add({
          severity: 'info',
          summary: t('modelCall.picturesLeftOut.summary'),
          detail: t('modelCall.picturesLeftOut.detail', { model: modelInfo.id }),
          life: 8000,
        })
        return answerToText
      }
    }

    const wanted = Math.max(1, Math.round(Number(params.n)) || 1)
    const perCall = maxImagesPerCall ?? await mostPerCall(model)
    for (let made = 0; made < wanted;) {
      signal.throwIfAborted()
      const answer = await call(Math.min(perCall, wanted - made))
      yield answer
      made = maxImagesPerCall ? wanted : made + answer.images.length
    }
  }

  /** Settles when the pictures are there; failures arrive as a report with the status "error". */
  async function start(prompt: string, options: ImageGenerationOptions<Extras>): Promise<void> {
    const { abortSignal: signal = new AbortController().signal, onGenerate, extras } = options
    const report = (update: Partial<StreamingMessageUpdate<Extras>> & Pick<StreamingMessageUpdate, 'status'>) =>
      onGenerate?.({ refId: requestId, parts: [], extras, ...update })

    isStreaming.value = true
    // Pictures are paid for, and kept when a later call fails or is stopped.
    const files: GeneratedFile[] = []
    let usage: ImageModelUsage | undefined
    let error: Error | undefined
    try {
      report({ status: 'started' })
      for await (const answer of requestImages(prompt, options, signal)) {
        files.push(...answer.images)
        usage = addUsage(usage, answer.usage)
      }
    }
    catch (failure) {
      error = describeModelError(explain(failure))
    }
    finally {
      isStreaming.value = false
    }
    const given = files.length > 0 && { files, usage: normalizeTokenUsage(usage) }
    if (signal.aborted)
      report({ status: 'finishedGenerating', finishReason: 'aborted', ...given })
    else
      report(error ? { status: 'error', finishReason: 'error', error, ...given } : { status: 'finishedGenerating', ...given })
  }

  return { start }
}
