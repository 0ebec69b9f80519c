import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { MessageStreamingExtras, StreamingMessageUpdate } from '#ui/models/call/reply/streamingMessageUpdate.ts'
import type { MediaOutcome, MediaRequest } from './mediaRequest.ts'
import { fetchSavedCallSettings } from '#ui/chat/split/callSettings.ts'
import { extractMarkdownImageFiles } from '#ui/context/sending/generatedFiles.ts'
import { clearWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { parseProviderOptions } from '#ui/models/call/request/modelParams.ts'

/** What one paid call has given. */
interface CallResult { files: readonly unknown[], text?: string, error?: Error, isAborted?: boolean }

type Update = StreamingMessageUpdate<MessageStreamingExtras>

/** No service makes more pictures in one call. */
const MAX_PER_CALL = 10

/** Models that make one picture a call refuse to be asked for more, before anything is made. Refusals of a prompt are charged by some: those are no reason to ask again. */
function refusesSeveral(error: Error & { statusCode?: number }): boolean {
  return error.statusCode === 400 && /\bn\b|\bone (?:image|picture)|single image|number of (?:images|outputs)|multiple images/i.test(error.message)
    && !/moderat|policy|safety/i.test(error.message)
}

/** Calls a model until it has given as many pictures as are wanted. Each call is made once, and what it gives is kept at once. */
async function collectPictures({ model, count, signal, keep }: MediaRequest, call: (missing: number) => Promise<CallResult>): Promise<MediaOutcome> {
  const texts = new Set<string>()
  let made = 0
  let perCall = MAX_PER_CALL
  let errorMessage: string | undefined
  while (made < count && !signal.aborted && !errorMessage) {
    const missing = Math.min(count - made, perCall)
    const { files, text, error, isAborted } = await call(missing)
    if (text)
      texts.add(text)
    if (error && missing > 1 && refusesSeveral(error)) {
      perCall = 1
      continue
    }
    // Also keeps what has arrived before a stop or an error.
    const notKept = files.length > 0 ? await keep(files.slice(0, count - made), 'image') : undefined
    made += files.length
    errorMessage = notKept ?? (error && (error.message || t('mediaStudio.errors.imageFailed', { model: model.name })))
    if (isAborted || files.length === 0)
      break
  }
  if (signal.aborted)
    return { isAborted: true }
  const responseText = [...texts].join('\n\n') || undefined
  if (made === 0 && !responseText)
    errorMessage ??= t('mediaStudio.errors.noImage', { model: model.name })
  return { errorMessage, responseText }
}

/** The model as it is set up for chats, but for what would make a call cost twice. */
async function modelInfoOf({ model }: MediaRequest): Promise<ModelInfo> {
  const settings = (await fetchSavedCallSettings(model)).unwrap(saved => saved, () => undefined)
  const { n, ...modelParams } = settings?.modelParams ?? {}
  return { ...settings, id: model.id, providerId: model.providerId, modelParams, advancedModelParams: { ...settings?.advancedModelParams, maxRetries: 0 } }
}

/** Models of OpenRouter draw only when the call asks for pictures. */
function withPictures(modelInfo: ModelInfo, { provider }: MediaRequest): ModelInfo {
  if (provider.metadata.providerId !== 'openRouter')
    return modelInfo
  const saved = parseProviderOptions(modelInfo.providerOptions) ?? {}
  const own = parseProviderOptions(saved.openrouter)
  const modalities = ['image', 'text']
  return { ...modelInfo, providerOptions: own ? { ...saved, openrouter: { modalities, ...own } } : { modalities, ...saved } }
}

/** Services refuse more pictures to start from than these. */
function maxContextPictures({ provider, model }: MediaRequest): number {
  const { providerId: vendorId } = provider.metadata
  if (vendorId === 'xai')
    return /image-(?:[2-9]|quality|pro)/.test(model.id) ? 5 : 3
  return vendorId === 'googleGenerative' ? 14 : 16
}

const contextPictures = (request: MediaRequest) => request.input.pictures.slice(0, maxContextPictures(request))

export async function generateImagesWithImageModel(request: MediaRequest): Promise<MediaOutcome> {
  const { input, signal, keepLate } = request
  const [modelInfo, { useImageGeneration }] = await Promise.all([modelInfoOf(request), import('#ui/models/images/useImageGeneration.ts')])
  return collectPictures(request, async (missing) => {
    let last: Update | undefined
    await useImageGeneration(requestId(request)).start(input.imagePrompt, {
      modelInfo: { ...modelInfo, modelParams: { ...modelInfo.modelParams, n: missing } },
      maxImagesPerCall: missing,
      contextImageDataUrls: contextPictures(request).map(({ dataUrl }) => dataUrl),
      abortSignal: signal,
      extras: tellingPauses(request),
      takeLate: keepLate,
      onGenerate: update => last = update,
    })
    return { files: last?.files ?? [], error: last?.error, isAborted: last?.finishReason === 'aborted' }
  })
}

const textOf = ({ parts }: Update) => parts.map(part => part.type === 'text' ? part.text : '').join('').trim()

/** For models that talk and draw. They make one picture an answer. */
export async function generateImagesWithChatModel(request: MediaRequest): Promise<MediaOutcome> {
  const { session, input, count, signal } = request
  const [modelInfo, { useMessageStreaming }, { messageOf }] = await Promise.all([
    modelInfoOf(request),
    import('#ui/models/call/useMessageStreaming.ts'),
    import('./generationInput.ts'),
  ])
  const content = messageOf({ ...input, pictures: contextPictures(request) })
  return collectPictures(request, async () => {
    let last: Update | undefined
    let files: readonly unknown[] = []
    await useMessageStreaming(requestId(request)).start([{ role: 'user', content }], {
      modelInfo: withPictures(modelInfo, request),
      modelUsageSourceMetadata: { conversationId: session.conversationId, chatSplitId: session.splitId },
      isPatient: true,
      extras: tellingPauses(request),
      abortSignal: signal,
      onGenerate(update) {
        last = update
        files = update.files?.length ? update.files : files
      },
    })
    clearWaitingMessage(session.splitId)
    const text = last && textOf(last)
    // Some models answer with the address of what they have drawn.
    if (files.length === 0 && text && !signal.aborted && !last?.error)
      files = await extractMarkdownImageFiles({ text, maxFiles: count, abortSignal: signal, fetchFn: getDesktopFetch() })
    return { files, text, error: last?.error, isAborted: signal.aborted }
  })
}

/** Not the split's own id, which would make the split look busy. */
const requestId = ({ session, model }: MediaRequest) => `${session.splitId}-${model.providerId}-${model.id}-${generateId()}`

/** Lets the stage say when the provider asks for a pause, as replies do in a chat. */
const tellingPauses = ({ session }: MediaRequest): MessageStreamingExtras => ({ streamingNode: { id: session.splitId } })
