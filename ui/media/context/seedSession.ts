/*
 * Puts an existing attachment into the history of a media session as its first version, shows it
 * and makes it the active image. An attachment that the history already has gets only its missing
 * model and provider filled in. The answer is false just when no row was found, and then the
 * session is left as it was.
 */
import type { MediaSessionSeed } from '#ui/context/attachments/useMediaSessions.ts'
import type { MediaSession } from '../session/mediaSession.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { fetchAttachmentsByIds } from '#ui/data/attachments/attachments.ts'
import { persistMediaStudioState, showOutputs } from '../session/mediaSession.ts'
import { addGeneration, NO_MODEL } from '../session/mediaState.ts'
import { keepInContext } from './contextOutputs.ts'

const UNKNOWN = NO_MODEL.seeded

/** Begins a session with a picture or video from elsewhere. The same one again changes nothing but its model, when that becomes known. */
export async function seedFromConversationAttachment(
  session: MediaSession,
  { seedAttachmentId, seedModelId, seedProviderId }: MediaSessionSeed,
): Promise<boolean> {
  const { state } = session
  // A failed fetch counts as an empty one, so both end in the log entry below.
  const [row] = (await fetchAttachmentsByIds([seedAttachmentId])).unwrap(rows => rows, () => [])
  if (!row) {
    logError('Failed to apply media studio seed attachment', seedAttachmentId)
    return false
  }
  const known = state.history.find(({ attachmentId }) => attachmentId === row.id)
  if (known) {
    // Only the placeholder gives way: a model that is already known stays, whatever the seed says.
    // An empty seed value leaves the placeholder.
    known.modelId = known.modelId === UNKNOWN ? seedModelId || UNKNOWN : known.modelId
    known.providerId = known.providerId === UNKNOWN ? seedProviderId || UNKNOWN : known.providerId
    return true
  }
  // Without a type in its metadata, the attachment counts as an image.
  const outputType = row.metadata?.type?.startsWith('video/') ? 'video' : 'image'
  addGeneration(state, [{
    id: generateId(),
    attachmentId: row.id,
    modelId: seedModelId || UNKNOWN,
    providerId: seedProviderId || UNKNOWN,
    prompt: t('mediaStudio.seeded'),
    createdAt: Date.now(),
    displayName: row.name.replace(/\.\w{1,5}$/, ''),
    version: 1,
    outputType,
  }])
  showOutputs(session, [row.id])
  if (outputType === 'image')
    await keepInContext(session, row.id)
  // Has to follow keepInContext, which takes the id out of this list. Being listed here, and no
  // copy of another picture, the seed leaves the tray when the first new images come.
  state.activeImageIds = [row.id]
  await persistMediaStudioState(session)
  return true
}
