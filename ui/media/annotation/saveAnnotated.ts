/*
 * Turns a picture and its annotations into a PNG and adds that to the session as a new output. The
 * session is stored first, then the file is kept, then the new entry joins the history, the
 * context and the shown outputs. State and title are saved last, when those changes are in place.
 */
import type { MediaSession } from '../session/mediaSession.ts'
import type { MediaAnnotation, Rectangle } from './annotations.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { applyNewOutputsToContext } from '../context/contextOutputs.ts'
import { createOutputKeeper } from '../outputs/outputKeeper.ts'
import { persistMediaStudioState, showOutputs } from '../session/mediaSession.ts'
import { addGeneration, NO_MODEL } from '../session/mediaState.ts'
import { refreshSessionTitle } from '../session/nameSession.ts'
import { storeSession } from '../session/storeSession.ts'
import { drawAnnotation } from './annotations.ts'

/** In the place of model and prompt of a picture that is no output. */
const UNKNOWN = NO_MODEL.annotation

/** The picture in its full size with all that was drawn on it, as far as the crop leaves it. */
export async function flattenPicture(picture: ImageBitmap, annotations: readonly MediaAnnotation[], crop?: Rectangle): Promise<Blob> {
  // Whole pixels keep the picture from being resampled and the mosaic blocks on their pixel
  // borders.
  const [x, y] = [Math.floor(crop?.x ?? 0), Math.floor(crop?.y ?? 0)]
  // At least one pixel, and never past the edge: with x 350 in a picture 400 wide, a crop width of
  // 80 becomes 50.
  const width = Math.min(Math.max(1, Math.floor(crop?.width ?? picture.width)), picture.width - x)
  const height = Math.min(Math.max(1, Math.floor(crop?.height ?? picture.height)), picture.height - y)
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  // Shifts the origin so that picture and annotations keep their own coordinates; what falls
  // outside the canvas is cut off.
  context.translate(-x, -y)
  context.drawImage(picture, 0, 0)
  annotations.forEach(annotation => drawAnnotation(context, annotation))
  return canvas.convertToBlob({ type: 'image/png' })
}

/** Adds a drawn-on copy to the session; the picture itself stays as it is. Answers why it could not. */
export async function saveAnnotated(session: MediaSession, attachmentId: string, file: Blob): Promise<string | undefined> {
  // A picture that is not in the history has no output; title, prompt and model then come from the
  // fallbacks below.
  const output = session.state.history.find(output => output.attachmentId === attachmentId)
  const title = output?.displayName ?? t('mediaStudio.annotated')
  const prompt = output?.prompt ?? (useSplitPrompt(session.splitId).value.trim() || UNKNOWN)
  if (!await storeSession(session, title))
    return t('mediaStudio.errors.notStored')
  const keeper = createOutputKeeper({ session, title, prompt, source: 'annotation' })
  const { items, keep } = keeper.ofModel({ id: output?.modelId ?? UNKNOWN, providerId: output?.providerId ?? UNKNOWN, name: title })
  const failure = await keep([file])
  // A failure is reported only when nothing was kept.
  if (items.length === 0)
    return failure
  const { chosen } = useSplitChoices(session.splitId)
  const isLasting = chosen.attachments?.some(({ id }) => id === attachmentId) && !session.state.activeImageIds.includes(attachmentId)
  // A copy of a copy takes over the earlier `copyOf`, so a chain of edits refers to one source.
  // Otherwise only a picture attached in the choices, but not among the active images, is named as
  // the source.
  const copyOf = output?.copyOf ?? (isLasting ? attachmentId : undefined)
  const added = addGeneration(session.state, items.map(item => ({ ...item, copyOf })))
  // The copy takes over the frame role of the picture it was drawn on.
  session.frameRoles[added[0]!.attachmentId] = session.frameRoles[attachmentId]
  await applyNewOutputsToContext(session, added, attachmentId)
  showOutputs(session, added.map(({ attachmentId }) => attachmentId))
  await Promise.all([persistMediaStudioState(session), refreshSessionTitle(session)])
  return undefined
}
