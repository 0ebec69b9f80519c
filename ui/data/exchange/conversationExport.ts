import type { JobControl } from '#ui/core/background/jobs.ts'
import type { AgentModePlanRow, ConversationTextChatSplitRow, ConversationTextRow } from '../schema/schema.ts'
import type { AttachmentGroups, ExportedMessage } from './exportRecords.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { appVersion } from '#ui/core/system/appVersion.ts'
import { downloadBlobAsFile } from '#ui/core/system/downloads.ts'
import { collectImageStudioAttachmentIds } from '../conversations/imageStudioAttachmentIds.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { getWorkspaceFile } from '../files/workspaceFiles.ts'
import { SPLIT_CHOICES } from '../schema/splitChoices.ts'
import { fullAttachmentPath } from '../workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '../workspaces/workspacesStore.ts'
import { stringifyBranched } from './branchedJson.ts'
import { readConversationBundle } from './conversationBundle.ts'
import { createArchive } from './createArchive.ts'
import { ARCHIVE_VERSION, groupAttachments, toExportedBranches } from './exportRecords.ts'
import { isPlainFileName, titleAsFileName } from './fileNames.ts'
import { placesOfShownBranch } from './shownBranch.ts'

/** What a file tells of a chat's settings. The agent's session and folder belong to this device and stay here. */
export const SPLIT_FIELDS = ['modelInfo', ...SPLIT_CHOICES, 'agentId', 'extras'] as const

export interface ConversationExportSplit extends Partial<Pick<ConversationTextChatSplitRow, typeof SPLIT_FIELDS[number] | 'createdAt' | 'systemPrompt'>> {
  referencedAttachments?: AttachmentGroups
  /** The branch that was on screen: the place among its siblings for each message from the top. */
  shownBranch?: number[]
  /** What a coding agent planned here. */
  plans?: Pick<AgentModePlanRow, 'entries' | 'totalDurationMs' | 'createdAt'>[]
  branches: ExportedMessage[]
}

/** A conversation as a file that can be imported again. */
export interface ConversationExport {
  title: string
  type?: string
  extras?: ConversationTextRow['extras']
  shadowPersonaSettings?: ConversationTextRow['shadowPersonaSettings']
  /** Only in a JSON file. */
  attachmentFiles?: { fileId: string, base64Data: string }[]
  splits: ConversationExportSplit[]
}

/** From this size on an archive is the better file: it holds the attachments as they are. */
const ZIP_RECOMMENDED_FROM_BYTES = 10 * 1024 * 1024

/** Puts the file together from parts, so that no text has to hold all attachments. Each of `attachmentFiles` is a piece of JSON. */
function writeExport({ splits, ...conversation }: ConversationExport, attachmentFiles: readonly Blob[] = []): Blob {
  const files = attachmentFiles.length > 0 ? [',"attachmentFiles":[', ...attachmentFiles.flatMap((file, index) => index > 0 ? [',', file] : [file]), ']'] : []
  return new Blob([JSON.stringify(conversation).slice(0, -1), ...files, `,"splits":[${splits.map(stringifyBranched).join(',')}]}`], {
    type: 'application/json',
  })
}

function present<T extends object>(record: T) {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null && value !== undefined)) as Partial<T>
}

const idsOf = ({ attachments }: Pick<ConversationTextChatSplitRow, 'attachments'>) => attachments?.map(({ id }) => id) ?? []

async function collect(conversationId: string) {
  const bundle = await readConversationBundle(getWorkspaceDb(), conversationId)
  const { conversation, splits, messages } = bundle
  const named = new Set([...messages.flatMap(idsOf), ...splits.flatMap(({ extras }) => collectImageStudioAttachmentIds(extras?.imageStudioState))])
  // A chat's own list also keeps the files of deleted messages, and those that were never sent.
  const attachments = bundle.attachments.filter(({ id }) => named.has(id))
  const title = conversation.title || t('conversation.untitled')
  const exported: ConversationExport = {
    title,
    ...present({ type: conversation.type ?? undefined, extras: conversation.extras, shadowPersonaSettings: conversation.shadowPersonaSettings }),
    splits: splits.map((stored): ConversationExportSplit => {
      const split = { ...stored, attachments: stored.attachments?.filter(({ id }) => named.has(id)) ?? null }
      const ownMessages = messages.filter(({ chatSplitId }) => chatSplitId === split.id)
      const shownBranch = placesOfShownBranch(split, ownMessages)
      const plans = bundle.plans.filter(({ chatSplitId }) => chatSplitId === split.id)
      const ids = [...idsOf(split), ...collectImageStudioAttachmentIds(split.extras?.imageStudioState)]
      const missingIds = ids.filter(id => !attachments.some(attachment => attachment.id === id))
      if (missingIds.length > 0)
        throw new Error(`Failed to load referenced attachments for export: ${missingIds.join(', ')}`)
      return {
        ...present({ createdAt: split.createdAt }),
        ...split.systemPrompt?.text && { systemPrompt: split.systemPrompt },
        ...present(Object.fromEntries(SPLIT_FIELDS.map(field => [field, split[field]]))),
        ...ids.length > 0 && { referencedAttachments: groupAttachments(attachments.filter(({ id }) => ids.includes(id))) },
        ...shownBranch.some(place => place > 0) && { shownBranch },
        ...plans.length > 0 && { plans: plans.map(({ entries, totalDurationMs, createdAt }) => ({ entries, totalDurationMs, createdAt })) },
        branches: toExportedBranches(ownMessages, bundle),
      }
    }),
  }
  /** The names of the attachments by their files. */
  const files = new Map(attachments.filter(({ fileId }) => isPlainFileName(fileId)).map(({ fileId, name }) => [fileId, name]))
  return { title, exported, files }
}

/** The files of attachments, one by one. A lost one costs the conversation nothing else: its name is noted, and an import passes over it. */
async function* readAttachmentFiles(
  files: ReadonlyMap<string, string>,
  missing: string[],
  { signal, report }: JobControl,
): AsyncGenerator<{ fileId: string, bytes: Uint8Array<ArrayBuffer> }> {
  const slug = useWorkspacesStore().activeWorkspace?.slug ?? ''
  let count = 0
  for (const [fileId, name] of files) {
    signal.throwIfAborted()
    const file = await getWorkspaceFile(fullAttachmentPath(slug, fileId))
    if (file)
      yield { fileId, bytes: new Uint8Array(await file.arrayBuffer()) }
    else
      missing.push(name)
    report({ progress: ++count / files.size })
  }
}

/** Whole groups of three bytes. All of a long video would be a longer text than the browser takes. */
const PIECE = 3 * 2 ** 22
function toBase64Pieces(bytes: Uint8Array): string[] {
  return Array.from({ length: Math.ceil(bytes.length / PIECE) }, (_, index) => bytes.subarray(index * PIECE, (index + 1) * PIECE).toBase64())
}

async function exporting<T>(failure: string, work: (job: JobControl) => Promise<T>): Promise<Result<T>> {
  const done = await runJob({ name: t('conversation.exporting') }, job => Result.from(() => work(job)))
  // A user who has stopped the export need not be told that it failed.
  if (done.isOk || done.error.name === 'AbortError')
    return done
  logError(failure, done.error)
  return Result.err(new Error(failure))
}

/** One JSON file with the attachments inside. Answers also the names of those whose files are lost. */
export function exportConversationAsJson(
  conversationId: string,
): Promise<Result<{ embeddedAttachmentBytes: number, shouldRecommendZip: boolean, missing: string[] }>> {
  return exporting('Failed to export conversation as JSON', async (job) => {
    const { title, exported, files } = await collect(conversationId)
    const embedded: Blob[] = []
    const missing: string[] = []
    let embeddedAttachmentBytes = 0
    for await (const { fileId, bytes } of readAttachmentFiles(files, missing, job)) {
      embeddedAttachmentBytes += bytes.length
      embedded.push(new Blob([`{"fileId":${JSON.stringify(fileId)},"base64Data":"`, ...toBase64Pieces(bytes), '"}']))
    }
    downloadBlobAsFile(writeExport(exported, embedded), `${titleAsFileName(title)}.json`)
    return { embeddedAttachmentBytes, shouldRecommendZip: embeddedAttachmentBytes >= ZIP_RECOMMENDED_FROM_BYTES, missing }
  })
}

/** An archive with the attachments beside the conversation. Answers the names of those whose files are lost. */
export function exportConversationAsZip(conversationId: string): Promise<Result<{ missing: string[] }>> {
  return exporting('Failed to export conversation as ZIP', async (job) => {
    const { title, exported, files } = await collect(conversationId)
    const missing: string[] = []
    const name = titleAsFileName(title)
    const archive = createArchive()
    archive.add(
      `${name}/metadata.json`,
      new TextEncoder().encode(
        JSON.stringify(
          { version: ARCHIVE_VERSION, exportDate: new Date().toISOString(), vornVersion: appVersion, data: { conversation: { id: conversationId, title } } },
          null,
          2,
        ),
      ),
    )
    archive.addCompressed(`${name}/${name}.json`, new Uint8Array(await writeExport(exported).arrayBuffer()))
    for await (const { fileId, bytes } of readAttachmentFiles(files, missing, job))
      archive.add(`${name}/attachments/${fileId}`, bytes)
    downloadBlobAsFile(await archive.finish(), `${name}.vornconv`)
    return { missing }
  })
}
