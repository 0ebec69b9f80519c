/*
 * Decides whether a prompt goes to image generation and, if so, runs it for one chat split. The
 * collected messages are divided: the last one gives the prompt and its pictures, the earlier ones
 * become plain text for context. Updates go to `onGenerate` as they come, while pictures that
 * arrive after a stop take another path, through a background job to `keepLate`. An error carried
 * by an update is returned, but a stop before the start throws.
 */
import type { ImagePart, TextPart } from 'ai'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ReplyContext } from '../request/requestContext.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { ReplyUpdate } from './replyWriter.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { beginningOf } from '#ui/core/texts/beginningOf.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { isOwnPrompt } from '#ui/models/call/request/ownPrompts.ts'
import { buildImageRequestPrompt, shouldRouteToImageGeneration } from '#ui/models/images/imageRouting.ts'
import { contextShieldScopedMessages } from '../request/contextShieldScopedMessages.ts'
import { findMessageLimit } from '../request/messagesCollector.ts'
import { withoutStickyPrompt } from '../request/stickyPrompt.ts'
import { toPlainChatMessages } from '../request/toPlainChatMessages.ts'

interface PictureRequest {
  chatSplitId: string
  conversationId: string
  /** The last message says what to draw. */
  lineageMessageNodes: MessageNode[]
  modelInfo: ModelInfo
  context: ReplyContext
  signal: AbortSignal
  onGenerate: (update: ReplyUpdate) => void
  /** Stores pictures that come after a stop: they are paid for. */
  keepLate: (files: ReplyUpdate['files']) => Promise<void>
}

/** Whether the model is asked for a picture, and not for an answer in words. */
export function wantsPicture({ parentUserNode, splitLanguageModelInfoMetadata }: ReplyContext): boolean {
  const { languageModel: model, descriptiveProviderId } = splitLanguageModelInfoMetadata
  const asked = getMessageContentText(parentUserNode?.content)
  // The prompt is tried as it stands and without its sticky part, and one match is enough.
  return [asked, withoutStickyPrompt(asked)].some(prompt => shouldRouteToImageGeneration({ model, descriptiveProviderId, prompt }))
}

/** Has the model draw, starting from the pictures that are attached to the prompt. Nothing is looked up for it. Answers why it failed. */
export async function drawPictures(
  { chatSplitId, conversationId, lineageMessageNodes, modelInfo, context, signal, onGenerate, keepLate }: PictureRequest,
): Promise<Error | undefined> {
  const [{ messages }, { useImageGeneration }] = await Promise.all([
    contextShieldScopedMessages({ ...context, contextMessageWindowCount: findMessageLimit(context, lineageMessageNodes), lineageMessageNodes, signal }),
    import('#ui/models/images/useImageGeneration.ts'),
  ])
  // Collecting and loading take time. A stop in between has to end here, before anything is
  // requested.
  signal.throwIfAborted()
  // Taking the last message out also shortens `messages`, so `earlier` below holds only what came
  // before the prompt.
  const { content } = messages.pop()!
  const parts = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content as (TextPart | ImagePart)[]
  // Texts are joined without a separator, and a picture adds nothing: 'Draw ', a picture and 'a
  // fox' give 'Draw a fox'.
  const prompt = parts.map(part => part.type === 'text' ? part.text : '').join('')
  // Only the conversation itself is passed on: user texts that `isOwnPrompt` recognises and
  // messages in other roles are dropped.
  const earlier = toPlainChatMessages(messages)
    .flatMap(({ role, content: text }) => (role === USER_ROLE && !isOwnPrompt(text)) || role === ASSISTANT_ROLE ? [{ role, text }] : [])
  let error: Error | undefined
  await useImageGeneration<ReplyContext>(chatSplitId).start(buildImageRequestPrompt(prompt, earlier), {
    modelInfo,
    contextImageDataUrls: parts.flatMap(part => part.type === 'image' ? `data:${part.mediaType};base64,${part.image as string}` : []),
    abortSignal: signal,
    extras: context,
    // A job of its own: the page must not open another workspace before.
    takeLate: (late, giveUp) =>
      void runJob({ name: t('mediaStudio.run.job', { title: beginningOf(prompt, 60) }), writesInto: [conversationId, chatSplitId] }, async ({ signal }) => {
        // This `signal` belongs to the job and hides the reply's, which has already been aborted
        // by then. Cancelling the job gives up the wait for the late pictures.
        signal.addEventListener('abort', giveUp)
        await keepLate(await late)
      })
        .catch(error => logError('A picture that came after a stop could not be taken in', error)),
    onGenerate(update) {
      // Each update overwrites this, so an error counts only if the last update carries it.
      error = update.error
      onGenerate(update as ReplyUpdate)
    },
  })
  return error
}
