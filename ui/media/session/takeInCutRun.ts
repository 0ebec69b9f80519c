import type { MediaSession, RunFailure } from './mediaSession.ts'
import type { MediaStudioPromptEntry, MediaStudioState } from './mediaState.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { fetchAttachmentsByFolderIds } from '#ui/data/attachments/attachments.ts'
import { ensureMediaStudioSessionAttachmentsFolder } from '#ui/data/attachments/mediaSessionFolder.ts'
import { fetchChatSplitsOfConversation } from '#ui/data/conversations/chatSplits.ts'
import { collectImageStudioAttachmentIds } from '#ui/data/conversations/imageStudioAttachmentIds.ts'
import { deriveOutputTitle } from '../outputs/outputTitle.ts'
import { addGeneration } from './mediaState.ts'

type CutEntry = MediaStudioPromptEntry & Required<Pick<MediaStudioPromptEntry, 'run'>>

/** Splits of one conversation share its folder, and may come back at the same time. */
const taken = new Set<string>()

async function findFiles({ conversationId, splitId }: MediaSession, { run }: CutEntry, state: MediaStudioState) {
  const folder = await ensureMediaStudioSessionAttachmentsFolder({ conversationId })
  const files = folder ? (await fetchAttachmentsByFolderIds([folder.id])).unwrap(rows => rows, () => []) : []
  const neighbours = await fetchChatSplitsOfConversation(conversationId, ['id', 'extras'])
  const known = [state, ...neighbours.filter(({ id }) => id !== splitId).map(({ extras }) => extras?.imageStudioState)].flatMap(collectImageStudioAttachmentIds)
  return files.filter(({ id, extras, createdAt }) => extras?.source === 'generation' && Date.parse(createdAt) >= run.startedAt && !known.includes(id) && !taken.has(id)).reverse()
}

/** The program has ended during a run: what had arrived by then lies in the session's folder, and becomes outputs now. A video that is still being made is no failure yet. */
export async function takeInCutRun(session: MediaSession, state: MediaStudioState): Promise<RunFailure | undefined> {
  const entry = state.promptHistory.find((entry): entry is CutEntry => entry.run !== undefined)
  if (!entry)
    return undefined
  const { modelId, providerId } = entry.run
  const files = await findFiles(session, entry, state)
  addGeneration(state, files.map(({ id, name, metadata, createdAt }, index) => {
    taken.add(id)
    const [, displayName = deriveOutputTitle(entry.prompt), version = String(index + 1)] = /^(.+) v(\d+)(?:\.\w+)?$/.exec(name) ?? []
    const outputType = metadata?.type?.startsWith('video/') ? 'video' : 'image'
    return { id: generateId(), attachmentId: id, modelId, providerId, prompt: entry.prompt, createdAt: Date.parse(createdAt), displayName, version: Number(version), outputType }
  }))
  if (entry.run.job)
    return undefined
  const outputIds = files.map(({ id }) => id)
  const index = state.promptHistory.indexOf(entry)
  const { run, ...ended } = entry
  state.promptHistory[index] = { ...ended, ...outputIds.length > 0 && { historyAttachmentId: outputIds.at(-1) } }
  return { outputIds, message: t('mediaStudio.run.cut', {}, outputIds.length) }
}
