/*
 * Asks the user before knowledge stacks go to a team, and uploads a folder as one archive per
 * stack. mayShareStacks answers yes or no and uploads nothing, so a caller has to ask it before
 * shareFolder. shareFolder hands the archives to uploadStacks in one call, turns progress per
 * stack into progress of the job, and gathers the failures into one StacksNotShared.
 */
import type { FolderSyncRequest } from '#shared/channels/artifacts.ts'
import type { KnowledgeStackExportMetadata, KnowledgeStackExportRecord } from '#shared/channels/knowledgeArchives.ts'
import type { JobControl } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { describeArtifactError } from './describeArtifactError.ts'
import { uploadStacks } from './uploads.ts'

type FolderMetadata = KnowledgeStackExportMetadata & { exportType: 'folder' }

const SOURCE_LISTS = ['files', 'notes', 'youTubeLinks', 'webLinks', 'conversations', 'conversationProjects']
/**
 * A list that is missing or is no array counts as 0, so a stack with 2 files and 3 notes gives 5.
 */
const countSources = (stack: KnowledgeStackExportRecord) => SOURCE_LISTS.reduce((sum, list) => sum + (Array.isArray(stack[list]) ? stack[list].length : 0), 0)

/** Asks first: a stack holds much text, and others keep their copies. */
export async function mayShareStacks(name: string, team: string, metadata: KnowledgeStackExportMetadata): Promise<boolean> {
  const stacks = metadata.exportType === 'single' ? [metadata.data.knowledgeStack] : metadata.data.folder.knowledgeStacks
  const sources = stacks.reduce((sum, stack) => sum + countSources(stack), 0)
  // Stays false unless onConfirm runs, so a dialog closed in another way counts as a refusal.
  let isAgreed = false
  await useConfirmDialogs().confirmAction({
    header: t('cloud.sharing.question', { name, team }),
    message: metadata.exportType === 'single'
      ? t('cloud.sharing.stackText', {}, sources)
      : t('cloud.sharing.folderText', { stacks: stacks.length, count: sources }),
    acceptLabel: t('cloud.sharing.accept'),
    isAlwaysAsked: true,
    onConfirm: () => isAgreed = true,
  })
  return isAgreed
}

/** Each stack as an archive of its own, as the team takes them one by one. */
function itemsOfFolder({ data: { folder: { info, knowledgeStacks } }, ...facts }: FolderMetadata, teamId: string): FolderSyncRequest['items'] {
  // The facts beside the data are copied into each archive, while exportType changes to 'single'
  // to match the new shape of the data.
  return knowledgeStacks.map(knowledgeStack => ({
    identity: { teamId, artifactType: 'knowledgeStack', scope: 'folder', folderId: info.id, itemId: knowledgeStack.id },
    name: knowledgeStack.name,
    exportMetadata: { ...facts, exportType: 'single', data: { knowledgeStack } },
  }))
}

/** The message says why each stack was not shared. */
export class StacksNotShared extends Error {}

export async function shareFolder(metadata: FolderMetadata, teamId: string, { signal, report }: JobControl): Promise<void> {
  const items = itemsOfFolder(metadata, teamId)
  const count = items.length
  const failed = await uploadStacks(items, {
    signal,
    onProgress({ itemId, name, percent = 0 }) {
      const index = items.findIndex(({ identity }) => identity.itemId === itemId)
      // Finished stacks count fully and the current one by its percentage: the second of four at
      // 50 percent gives (1 + 0.5) / 4 = 0.375. An empty folder has no item to report, so count is
      // not 0 here.
      report({ progress: (index + percent / 100) / count, detail: t('cloud.sharing.stackOfFolder', { name, index: index + 1, count }) })
    },
  })
  // Thrown after uploadStacks has answered, so the stacks that are not named in the message stay
  // shared.
  if (failed.length)
    throw new StacksNotShared(failed.map(({ name, error }) => t('labelled', { label: name, value: describeArtifactError(error) })).join('\n'))
}
