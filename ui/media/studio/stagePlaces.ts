import type { MediaSession } from '../session/mediaSession.ts'
import type { FrameRole, MediaStudioHistoryItem } from '../session/mediaState.ts'

/** A place on the stage: an output, a file that is not one yet, a frame, something on its way, or what went wrong instead. */
export type StagePlace
  = | { state: 'ready', output: MediaStudioHistoryItem }
    | { state: 'arrived', url: string, isVideo: boolean }
    | { state: 'frame', attachmentId: string, role: FrameRole }
    | { state: 'waiting', isVideo: boolean }
    | { state: 'failed', error: string }

export function placeKey(place: StagePlace, index: number): string {
  return place.state === 'ready' ? place.output.id : place.state === 'frame' ? place.attachmentId + place.role : `${place.state}${index}`
}

/** Videos are made between their frames; what has arrived shows as soon as it is there. */
function placesOfRun({ arrived, count, makesVideos, frames }: NonNullable<MediaSession['run']>): StagePlace[] {
  const frame = (role: FrameRole): StagePlace[] => frames[role] ? [{ state: 'frame', attachmentId: frames[role], role }] : []
  const waiting = Array.from({ length: Math.max(0, count - arrived.length) }, (): StagePlace => ({ state: 'waiting', isVideo: makesVideos }))
  return [...frame('start'), ...arrived.map((file): StagePlace => ({ state: 'arrived', ...file })), ...waiting, ...frame('end')]
}

export const shownIds = ({ isComparing, state }: MediaSession): string[] => isComparing ? state.comparisonImageIds : state.spotlightImageIds

export function stagePlaces(session: MediaSession): StagePlace[] {
  const { state, run, isRunShown, isComparing, failure } = session
  if (run && isRunShown && !isComparing)
    return placesOfRun(run)
  const ids = shownIds(session)
  const outputs = ids.flatMap((id): StagePlace[] => {
    const output = state.history.find(({ attachmentId }) => attachmentId === id)
    return output ? [{ state: 'ready', output }] : []
  })
  const isFailureShown = failure && !isComparing && failure.outputIds.join() === ids.join()
  return [...outputs, ...isFailureShown ? [{ state: 'failed' as const, error: failure.message }] : []]
}
