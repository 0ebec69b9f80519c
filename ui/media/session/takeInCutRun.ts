import type { AttachmentRow } from '#ui/data/schema/schema.ts'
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

const isCut = (entry: MediaStudioPromptEntry): entry is CutEntry => entry.run !== undefined

/** Files that a split has taken: the splits of one conversation share a folder, and may open at the same time. */
const taken = new Set<string>()

/** Files that have come since the run began and that no other split has. */
async function takeFiles({ conversationId, splitId }: MediaSession, { run }: CutEntry, state: MediaStudioState) {
  const folder = await ensureMediaStudioSessionAttachmentsFolder({ conversationId })
  const files = folder ? (await fetchAttachmentsByFolderIds([folder.id])).unwrap(rows => rows, () => []) : []
  const neighbours = await fetchChatSplitsOfConversation(conversationId, ['id', 'extras'])
  const known = [state, ...neighbours.filter(({ id }) => id !== splitId).map(({ extras }) => extras?.imageStudioState)].flatMap(collectImageStudioAttachmentIds)
  const found = files
    .filter(({ id, extras, createdAt }) => extras?.source === 'generation' && Date.parse(createdAt) >= run.startedAt && !known.includes(id) && !taken.has(id))
    .reverse()
  found.forEach(({ id }) => taken.add(id))
  return found
}

function addFiles(state: MediaStudioState, { prompt, run: { modelId, providerId } }: CutEntry, files: readonly AttachmentRow[]): void {
  addGeneration(
    state,
    files.map(({ id, name, metadata, createdAt }, index) => {
      const [, displayName = deriveOutputTitle(prompt), version = String(index + 1)] = /^(.+) v(\d+)(?:\.\w+)?$/.exec(name) ?? []
      const outputType = metadata?.type?.startsWith('video/') ? 'video' : 'image'
      return {
        id: generateId(),
        attachmentId: id,
        modelId,
        providerId,
        prompt,
        createdAt: Date.parse(createdAt),
        displayName,
        version: Number(version),
        outputType,
      }
    }),
  )
}

/**
 * The program has ended during a run: what had arrived by then lies in the session's folder, and becomes outputs now.
 * A video that is still being made is no failure yet, and others may have run while it was waited for.
 */
export async function takeInCutRun(session: MediaSession, state: MediaStudioState): Promise<RunFailure | undefined> {
  const cut: { entry: CutEntry, files: AttachmentRow[] }[] = []
  for (const entry of state.promptHistory.filter(isCut).reverse())
    cut.unshift({ entry, files: await takeFiles(session, entry, state) })
  cut.forEach(({ entry, files }) => addFiles(state, entry, files))

  const ended = cut.filter(({ entry }) => !entry.run.job)
  for (const { entry, files } of ended) {
    const { run, ...rest } = entry
    state.promptHistory[state.promptHistory.indexOf(entry)] = { ...rest, ...files.length > 0 && { historyAttachmentId: files.at(-1)!.id } }
  }
  const outputIds = ended.at(-1)?.files.map(({ id }) => id)
  return outputIds && { outputIds, message: t('mediaStudio.run.cut', {}, outputIds.length) }
}
