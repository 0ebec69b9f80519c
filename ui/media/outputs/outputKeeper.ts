import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import type { MediaSession } from '../session/mediaSession.ts'
import type { MediaStudioHistoryItem, NewOutput } from '../session/mediaState.ts'
import { reduceWhenWanted } from '#ui/context/library/reduceImageFile.ts'
import { saveFileAttachments } from '#ui/context/library/saveFileAttachments.ts'
import { queueNewAttachments } from '#ui/context/metadata/attachmentMetadata.ts'
import { extensionOf } from '#ui/context/reading/fileKind.ts'
import { extractGeneratedFiles } from '#ui/context/sending/generatedFiles.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { downloadBlobAsFile } from '#ui/core/system/downloads.ts'
import { updateAttachmentName } from '#ui/data/attachments/attachments.ts'
import { ensureMediaStudioSessionAttachmentsFolder } from '#ui/data/attachments/mediaSessionFolder.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'

interface KeeperOptions {
  session: MediaSession
  /** Title of all that it keeps, without a version. */
  title: string
  prompt: string
  source: 'generation' | 'annotation'
}

export async function ensureSessionFolder({ conversationId }: MediaSession, titleHint?: string): Promise<string | undefined> {
  try {
    return (await ensureMediaStudioSessionAttachmentsFolder({ conversationId, titleHint }))?.id
  }
  catch (error) {
    logError('Failed to ensure Media Studio attachments folder', conversationId, error)
    return undefined
  }
}

/** By conversation and title. Files with the same title may arrive together, from several models or from drawing on a picture during a run. */
const lastVersions = new Map<string, number>()

/** A version that no output of the title has had. */
export function nextVersion({ conversationId, state }: MediaSession, title: string): number {
  const key = `${conversationId} ${title}`
  const version = Math.max(lastVersions.get(key) ?? 0, ...state.history.filter(({ displayName }) => displayName === title).map(({ version }) => version)) + 1
  lastVersions.set(key, version)
  return version
}

/** Stores the files of one run as titled attachments in the session's folder. */
export function createOutputKeeper({ session, title, prompt, source }: KeeperOptions) {
  const { run } = session

  async function keepFile(file: File, model: Pick<RegistryModel, 'id' | 'providerId'>, outputType: MediaStudioHistoryItem['outputType']): Promise<NewOutput> {
    const version = nextVersion(session, title)
    const name = `${title} v${version}`
    const slug = useWorkspacesStore().activeWorkspace!.slug
    const folderId = await ensureSessionFolder(session, title)
    const named = new File([file], `${name}.${extensionOf(file.type)}`, { type: file.type })
    // No signal may cancel this, not even when the page is left: the file is paid for.
    const { saved: [row], failed } = await saveFileAttachments([await reduceWhenWanted(named)], { slug, source, folderId })
    if (!row)
      throw failed[0]!.error
    await updateAttachmentName({ attachmentId: row.id, name })
    void queueNewAttachments([row])
    return {
      id: generateId(),
      attachmentId: row.id,
      modelId: model.id,
      providerId: model.providerId,
      prompt,
      createdAt: Date.now(),
      displayName: title,
      version,
      outputType,
    }
  }

  return {
    /** Stores the outputs of one model. A file that cannot be stored does not keep the others out. */
    ofModel(model: Pick<RegistryModel, 'id' | 'providerId' | 'name'>) {
      const items: NewOutput[] = []
      async function keep(values: readonly unknown[], outputType: MediaStudioHistoryItem['outputType'] = 'image'): Promise<string | undefined> {
        const files = (await extractGeneratedFiles(values)).filter(({ size }) => size > 0)
        if (files.length === 0)
          return t('mediaStudio.errors.noImage', { model: model.name })
        const isFromRun = source === 'generation'
        // Late files of a stopped run do not belong to the next run.
        if (isFromRun && run === session.run)
          run?.arrived.push(...files.map(file => ({ url: URL.createObjectURL(file), isVideo: outputType === 'video' })))
        const outcomes = await Promise.allSettled(files.map(file => keepFile(file, model, outputType)))
        items.push(...outcomes.flatMap(outcome => outcome.status === 'fulfilled' ? outcome.value : []))
        const failed = outcomes.find(outcome => outcome.status === 'rejected')
        if (!failed)
          return undefined
        const reason = (failed.reason as Error | undefined)?.message || t('mediaStudio.errors.notSaved', { model: model.name })
        if (!isFromRun)
          return reason
        // Downloads the files: the user has paid for them.
        files.forEach((file, index) => outcomes[index]!.status === 'rejected' && downloadBlobAsFile(file, `${title}.${extensionOf(file.type)}`))
        return t('attachments.downloadedInstead', { reason })
      }
      return { items, keep }
    },
  }
}

export type OutputKeeper = ReturnType<typeof createOutputKeeper>
