/*
 * Has a model describe one attachment and returns its descriptions and tags. Images and videos are
 * sent as pictures, other attachments as an excerpt of their text; both ways share the same
 * request and the same parser for the answer. A description from text is then merged with one
 * derived from the words themselves. One from pictures has nothing to fall back on, so an answer
 * that says too little is an error. Failures found here are thrown with translated messages.
 */
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import type { GenerateTextOnceRequest } from '#ui/models/oneShot/generateTextOnce.ts'
import type { AttachmentMetadataDraft } from './derivedMetadata.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { getWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { fullWorkspaceAttachmentsPath } from '#ui/data/workspaces/workspacePaths.ts'
import { generateTextOnce } from '#ui/models/oneShot/generateTextOnce.ts'
import { buildDocumentAnalysisPrompt, buildImageAnalysisPrompt } from '#ui/models/prompts/promptBuilders.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { readAttachmentText } from '../reading/readAttachmentText.ts'
import { toDataUrl, toModelPicture } from '../request/modelPictures.ts'
import { deriveDocumentMetadata, deriveYouTubeMetadata, isReadableText, mergeModelAndDerivedMetadata, readYouTubeAttachmentFacts, sizeOf } from './derivedMetadata.ts'
import { noDescription, parseModelMetadataAnswer } from './modelAnswer.ts'
import { sampleVideoFrames } from './videoFrames.ts'

const TIME_LIMIT_MS = 90_000
const MIN_VISION_ANSWER = 24
const MAX_EXCERPT = 24_000
const METADATA_CACHE_SCOPE = 'metadata'
const READING_LIMITS = { cacheScope: METADATA_CACHE_SCOPE, maxChars: 400_000, maxPdfPages: 200, timeoutMs: TIME_LIMIT_MS }

/**
 * Goes by the stored MIME type, not by the row's own type. Without metadata the answer is no.
 */
export const isVideo = ({ metadata }: Pick<AttachmentRow, 'metadata'>): boolean => /^video\//i.test(metadata?.type ?? '')
export const needsVision = (row: Pick<AttachmentRow, 'type' | 'metadata'>): boolean => row.type === 'image' || isVideo(row)

/** Beginning, middle and end of a text that is too long for one question. */
export function buildDocumentExcerpt({ rawContent, maxChars = MAX_EXCERPT }: { rawContent: string, maxChars?: number }): string {
  const text = rawContent.trim()
  if (text.length <= maxChars)
    return text
  // The ending gets what these two leave: of 24,000 characters, 10,800 are for the beginning,
  // 4,800 for the middle and 8,400 for the end.
  const [first, middle] = [Math.floor(maxChars * 0.45), Math.floor(maxChars * 0.2)]
  const middleStart = Math.floor((text.length - middle) / 2)
  // The last start is negative, here 10,800 + 4,800 - 24,000 = -8,400, so slice counts from the
  // end of the text. If a text is barely over the limit, the middle overlaps the beginning: with
  // 24,001 characters it starts at 9,600.
  const pieces = { beginning: text.slice(0, first), middle: text.slice(middleStart, middleStart + middle), ending: text.slice(first + middle - maxChars) }
  // The labels come on top of maxChars, so the result can be slightly longer than that.
  return Object.entries(pieces).map(([place, piece]) => `[Document excerpt: ${place}]\n${piece.trim()}`.trim()).join('\n\n')
}

/**
 * What one description needs on its whole way. The signal reaches the reading, the picture
 * conversion and the model's request, while the sampling of video frames ends by its own time
 * limits.
 */
interface Description { attachment: AttachmentRow, slug: string, maxTags: number, signal: AbortSignal, ask: Pick<GenerateTextOnceRequest, 'modelInfo'> }

function askModel({ ask, signal }: Description, userMessage: string, userImageDataUrls?: string[]): Promise<string> {
  const { id: modelId, providerId } = ask.modelInfo
  // The registry is asked only to learn whether the model thinks. If the model is not found there,
  // the limit of 800 tokens applies.
  const { model } = useLanguageModelsRegistryStore().findModelAndProvider({ modelId, providerId })
  return generateTextOnce({
    ...ask,
    systemPrompt: 'Return strict JSON only.',
    userMessage,
    userImageDataUrls,
    temperature: 0.2,
    // Thoughts count, too, and nobody knows how long they get.
    maxOutputTokens: model?.metadata.purpose?.thinking ? undefined : 800,
    takesPart: true,
    isPatient: true,
    abortSignal: signal,
    timeoutMs: TIME_LIMIT_MS,
    timeoutErrorMessage: t('attachments.metadataProcessing.timedOut'),
  })
}

async function describePictures(description: Description): Promise<AttachmentMetadataDraft> {
  const { attachment, slug, maxTags } = description
  const { name, type, fileId, metadata } = attachment
  const file = await getWorkspaceFile(`${fullWorkspaceAttachmentsPath(slug)}/${fileId}`)
  if (!file)
    throw new Error(t('attachments.metadataProcessing.fileMissing'))
  // The slice spans the whole file and serves to give the blob its stored MIME type.
  const pictures = isVideo(attachment)
    ? await sampleVideoFrames(file.slice(0, file.size, metadata?.type))
    : [toDataUrl(await toModelPicture(file, { storedType: metadata?.type, signal: description.signal }))]
  // Only a video can end up here, when the sampler finds it has no picture size, as with sound
  // alone.
  if (pictures.length === 0)
    throw new Error(t('attachments.metadataProcessing.noVideoFrames'))
  const context = [
    `Attachment Name: ${name}`,
    `Attachment Type: ${isVideo(attachment) ? 'video' : type}`,
    `Mime Type: ${metadata?.type || 'unknown'}`,
    ...isVideo(attachment)
      ? ['Analyze sampled frames from the beginning, middle, and end of this video. Summarize scene progression and notable visual details.']
      : [],
  ].join('\n')
  const answer = parseModelMetadataAnswer({
    responseText: await askModel(description, await buildImageAnalysisPrompt(context), pictures),
    fallbackName: name,
    maxTags,
  })
  // The parser answers with a stock phrase when it finds nothing, so an empty answer is recognised
  // by comparing with that phrase.
  if (answer.longDescription === noDescription(name) || sizeOf(answer.longDescription) < MIN_VISION_ANSWER)
    throw new Error(t('attachments.metadataProcessing.visionResultNotDescriptive'))
  return { ...answer, tags: answer.tags.length > 0 ? answer.tags : [isVideo(attachment) ? 'video' : 'image'] }
}

function videoFacts(attachment: AttachmentRow): string[] {
  const { title, channelName, author, durationInSeconds } = readYouTubeAttachmentFacts(attachment)
  // Unknown facts are shown as a dash, so the model sees that they are missing; a known length is
  // at least 1 minute.
  const minutes = durationInSeconds === undefined ? '-' : Math.max(1, Math.round(durationInSeconds / 60))
  return [
    'YouTube metadata context:',
    `- title: ${title || '-'}`,
    `- channel: ${channelName || '-'}`,
    `- author: ${author || '-'}`,
    `- durationMinutes: ${minutes}`,
  ]
}

async function describeText(description: Description): Promise<AttachmentMetadataDraft> {
  const { attachment, slug, maxTags, signal } = description
  const { name, type, fileId } = attachment
  const rawContent = await readAttachmentText({ attachmentsPath: fullWorkspaceAttachmentsPath(slug), fileId, signal, ...READING_LIMITS })
  const excerpt = buildDocumentExcerpt({ rawContent })
  if (!isReadableText(excerpt))
    throw new Error(t('attachments.metadataProcessing.noReadableText'))
  const isYouTube = type === 'youTubeLink'
  // Derived from the whole text that was read, not from the excerpt, so words in parts the model
  // is not shown count as well.
  const derivedMetadata = isYouTube
    ? deriveYouTubeMetadata({ attachment, rawContent, maxTags })
    : deriveDocumentMetadata({ attachmentName: name, rawContent, maxTags })
  const context = [...isYouTube ? videoFacts(attachment) : [], `Attachment Name: ${name}`, `Attachment Type: ${type}`, '', excerpt].join('\n')
  const answer = parseModelMetadataAnswer({
    responseText: await askModel(description, await buildDocumentAnalysisPrompt(context)),
    fallbackName: name,
    maxTags,
  })
  // The stock tag is generic, so the merge drops it as soon as either side has a better one.
  const modelMetadata = { ...answer, tags: answer.tags.length > 0 ? answer.tags : [isYouTube ? 'youtube' : 'document'] }
  return mergeModelAndDerivedMetadata({ attachment, modelMetadata, derivedMetadata, maxTags })
}

/** Has a model say what an attachment is about. */
export function describeAttachment(description: Description): Promise<AttachmentMetadataDraft> {
  return needsVision(description.attachment) ? describePictures(description) : describeText(description)
}
