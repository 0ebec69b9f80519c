import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { MediaSession } from '../session/mediaSession.ts'
import type { MediaStudioHistoryItem } from '../session/mediaState.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'

/**
 * The user goes on from the pictures of a run, so these are sent with the next prompt, in place of earlier outputs and the picture drawn on. Videos are not sent.
 * A copy that was drawn on a picture that stays in the tray stays there, too, until another copy of the same picture comes.
 */
export async function applyNewOutputsToContext(
  { splitId, state }: MediaSession,
  outputs: readonly MediaStudioHistoryItem[],
  drawnOnId?: string,
): Promise<void> {
  const attachmentIds = outputs.filter(({ outputType }) => outputType === 'image').map(({ attachmentId }) => attachmentId)
  if (attachmentIds.length === 0)
    return
  const choices = useSplitChoices(splitId)
  const chosen = choices.chosen.attachments ?? []
  const originals = new Map(state.history.map(({ attachmentId, copyOf }) => [attachmentId, copyOf]))
  function isKept({ id }: AttachmentReference): boolean {
    const original = originals.get(id)
    return !attachmentIds.includes(id) && (original ? original !== outputs[0]!.copyOf : !state.activeImageIds.includes(id))
  }
  const isOnlyLatest = state.keepLatestOutputOnlyInContext
  const kept = chosen.filter(isKept).map(reference => isOnlyLatest || reference.id === drawnOnId ? { ...reference, isSelected: false } : reference)
  // Prompts tell pictures apart by their order.
  const untilDrawnOn = chosen.slice(0, chosen.findIndex(({ id }) => id === drawnOnId) + 1)
  const place = untilDrawnOn.length > 0 ? untilDrawnOn.filter(isKept).length : kept.length
  state.activeImageIds = isOnlyLatest ? attachmentIds.slice(-1) : [...attachmentIds]
  await choices.choose('attachments', kept.toSpliced(place, 0, ...state.activeImageIds.map(id => ({ id, isSelected: true }))))
}

/** From now on the output is sent with each prompt until the user removes it. */
export async function keepInContext({ splitId, state }: MediaSession, attachmentId: string): Promise<void> {
  const choices = useSplitChoices(splitId)
  state.activeImageIds = state.activeImageIds.filter(id => id !== attachmentId)
  const others = (choices.chosen.attachments ?? []).filter(({ id }) => id !== attachmentId)
  await choices.choose('attachments', [...others, { id: attachmentId, isSelected: true }])
}
