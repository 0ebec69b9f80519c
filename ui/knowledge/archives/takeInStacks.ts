import type { KnowledgeStackExportMetadata } from '#shared/channels/knowledgeArchives.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { withShowableTexts } from '#ui/data/environments/foreignVariables.ts'
import { DEFAULT_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { schemaKnowledgeStacks } from '#ui/data/schema/schema.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { fetchKnowledgeStackFolders } from '../records/knowledgeStacks.ts'
import { insertKnowledgeStackFolder, resolveStackFolder } from '../records/stackFolders.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { readArchive, toStackRow } from './importRecords.ts'

export interface ImportOutcome { imported: number, skipped: string[], failed: string[] }

export interface StacksPlace {
  folderId?: string
  /** "ootb" for ready-made stacks; all others count as the user's own. */
  source?: string
}

/** Unless the user has chosen a folder, the stacks of an exported one go into the folder of its name, which is made when it is missing. */
async function folderFor(folderId: string | undefined, folderName?: string): Promise<string> {
  if (!folderName || (folderId && folderId !== DEFAULT_ORPHANAGE_FOLDER_ID))
    return resolveStackFolder(folderId)
  const like = (await fetchKnowledgeStackFolders()).find(({ name, folderParentId }) =>
    !folderParentId && name.trim().toLowerCase() === folderName.toLowerCase(),
  )
  return (like ?? await insertKnowledgeStackFolder({ name: folderName, isExpanded: true })).id
}

/** Makes the rows of stacks whose stores the desktop process has put into place; those that the workspace had before are passed over. */
export async function takeInStacks(
  metadata: KnowledgeStackExportMetadata,
  knownStackIds: ReadonlySet<string>,
  { folderId, source }: StacksPlace,
): Promise<ImportOutcome> {
  const { records, folderName } = readArchive(withShowableTexts(metadata))
  const isKnown = ({ exportId, id }: typeof records[number]) => knownStackIds.has(exportId ?? id)
  const added = records.filter(record => !isKnown(record))
  const outcome: ImportOutcome = { imported: 0, skipped: records.filter(isKnown).map(({ name }) => name), failed: [] }
  if (added.length) {
    const registry = useLanguageModelsRegistryStore()
    await registry.ensureInferenceProvidersReady()
    const place = {
      source,
      workspaceSlug: useWorkspacesStore().activeWorkspace!.slug,
      folderId: await folderFor(folderId, folderName),
      providers: registry.availableLanguageModelInferenceProviders,
    }
    for (const record of added) {
      const written = await Result.from(() => getWorkspaceDb().insert(schemaKnowledgeStacks).values(toStackRow(record, place)))
      if (written.isOk)
        outcome.imported++
      else
        outcome.failed.push(record.name)
    }
  }
  await useKnowledgeStackV2Store().load()
  return outcome
}
