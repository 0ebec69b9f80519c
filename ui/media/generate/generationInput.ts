import type { UserContent } from 'ai'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { isPicture, isPlayable } from '#ui/context/attachments/useAttachmentPicture.ts'
import { buildAttachmentPromptParts } from '#ui/context/request/buildAttachmentPromptParts.ts'
import { toDataUrl, toModelPicture } from '#ui/context/request/modelPictures.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { fetchAttachmentsByIds } from '#ui/data/attachments/attachments.ts'
import { readWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { fullAttachmentPath, fullWorkspaceAttachmentsPath } from '#ui/data/workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { withAssets } from '../outputs/outputTitle.ts'

interface ContextPicture { id: string, dataUrl: string }

export interface MediaGenerationInput {
  /** The prompt with all texts of the context. */
  imagePrompt: string
  /** Stored with the outputs. */
  historyPrompt: string
  /** In the order of the context. */
  pictures: ContextPicture[]
}

/** The picture in its full size, however large. Fails when it cannot be read: without it the output would be wrong, and cost money all the same. */
async function readPicture({ id, name, fileId, metadata }: AttachmentRow, slug: string): Promise<ContextPicture> {
  const source = fullAttachmentPath(slug, fileId)
  try {
    return { id, dataUrl: toDataUrl(await toModelPicture(await readWorkspaceFile(source), { source, storedType: metadata?.type, mostBytes: Infinity })) }
  }
  catch (cause) {
    throw new Error(t('mediaStudio.errors.unreadablePicture', { name }), { cause })
  }
}

/** What the models get: the prompt, and the attachments that go along with it. */
export async function buildMediaGenerationInput(
  { prompt, attachmentIds }: { prompt: string, attachmentIds: readonly string[] },
): Promise<MediaGenerationInput> {
  const slug = useWorkspacesStore().activeWorkspace?.slug
  const rows = slug && attachmentIds.length > 0 ? (await fetchAttachmentsByIds(attachmentIds)).unwrap() : []
  const assets = rows.filter(row => !isPlayable(row))
  const historyPrompt = withAssets(prompt, assets.map(({ name }) => name))
  if (!slug || assets.length === 0)
    return { imagePrompt: historyPrompt, historyPrompt, pictures: [] }
  const [pictures, { filePart, webpagePart, youTubeLinkPart }] = await Promise.all([
    Promise.all(assets.filter(isPicture).map(row => readPicture(row, slug))),
    buildAttachmentPromptParts(assets.filter(row => !isPicture(row)).map(({ id }) => ({ id, isSelected: true })), fullWorkspaceAttachmentsPath(slug)),
  ])
  return { imagePrompt: [historyPrompt, filePart, webpagePart, youTubeLinkPart].filter(Boolean).join('\n\n'), historyPrompt, pictures }
}

/** The same as a message to a model that also talks. */
export function messageOf({ imagePrompt, pictures }: Pick<MediaGenerationInput, 'imagePrompt' | 'pictures'>): UserContent {
  return pictures.length > 0
    ? [{ type: 'text', text: imagePrompt }, ...pictures.map(({ dataUrl }) => ({ type: 'image' as const, image: dataUrl }))]
    : imagePrompt
}
