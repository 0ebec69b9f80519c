/*
 * Checks the metadata of an archive and turns its records into rows for this installation. The
 * metadata first goes through readArchive, which throws on a wrong shape or version; toStackRow
 * then builds one row per record. It strips foreign paths again, locks the sources, points to the
 * store's new place and maps the embedding model to a provider known here. How that mapping went
 * is noted in the extras of the row.
 */
import type { KnowledgeStackExportMetadata, KnowledgeStackExportRecord } from '#shared/channels/knowledgeArchives.ts'
import type { KnowledgeStackComposeSettings, KnowledgeStackItem, KnowledgeStackVectorInfo } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { isRecord } from '#shared/isRecord.ts'
import { DEFAULT_EMBEDDING_MODEL_ID, DEFAULT_EMBEDDING_MODEL_PROVIDER_ID, defaultComposeSettings } from '../records/composeSettings.ts'
import { withKnowledgeStackV2Marker } from '../records/nextGenMarker.ts'
import { asImportedFolder, withoutCache, withoutPlace } from './exportRecords.ts'

/**
 * Names of blanks alone count as empty, since they would give a stack without a visible title.
 */
const isName = (value: unknown) => typeof value === 'string' && value.trim() !== ''

/**
 * Returns the first problem found, or undefined. The order matters: each check relies on the ones
 * before it, so that no property is read from something that is not an object. The typed metadata
 * come from a file, so the types prove nothing here.
 */
function problemOf(metadata: unknown): string | undefined {
  if (!isRecord(metadata))
    return 'Import metadata must be an object'
  const { version, exportType, data } = metadata
  if (!isName(version))
    return 'Import metadata.version must be a non-empty string'
  if (exportType !== 'single' && exportType !== 'folder')
    return 'Import metadata.exportType must be "single" or "folder"'
  if (!isRecord(data))
    return 'Import metadata.data must be an object'
  const { knowledgeStack, folder } = data
  if (exportType === 'single') {
    if (!isRecord(knowledgeStack))
      return 'Import metadata.data.knowledgeStack is required for single exports'
    return isName(knowledgeStack.name) ? undefined : 'Import metadata.data.knowledgeStack.name must be a non-empty string'
  }
  if (!isRecord(folder))
    return 'Import metadata.data.folder is required for folder exports'
  if (!Array.isArray(folder.knowledgeStacks))
    return 'Import metadata.data.folder.knowledgeStacks must be an array'
  // An empty list passes, as every holds for it; such an archive simply yields no records.
  return folder.knowledgeStacks.every(stack => isRecord(stack) && isName(stack.name))
    ? undefined
    : 'Each folder knowledge stack must be an object with a non-empty name'
}

/** The stacks of an archive, whoever has made it, and the folder that they lay in. */
export function readArchive(metadata: KnowledgeStackExportMetadata): { records: KnowledgeStackExportRecord[], folderName?: string } {
  const problem = problemOf(metadata)
  if (problem)
    throw new Error(`Invalid import metadata: ${problem}`)
  // Only the major version counts: "2.7.1" is accepted, "3.0.0" is not. Text that is no number
  // becomes NaN, which is not in the list either.
  if (![1, 2].includes(Number(metadata.version.split('.')[0])))
    throw new Error(`Incompatible export version: ${metadata.version}`)
  // The folder's info was not checked above, so its name is read with care. A blank name becomes
  // undefined, just like one that is not there.
  return metadata.exportType === 'single'
    ? { records: [metadata.data.knowledgeStack] }
    : { records: metadata.data.folder.knowledgeStacks, folderName: metadata.data.folder.info?.name?.trim() || undefined }
}

type EmbeddingModel = NonNullable<KnowledgeStackComposeSettings['embeddingModel']>
export interface KnownProvider { id: string, models: { id: string }[] }

/** Another installation names its providers otherwise: the model is looked for with all of them. */
export function findEmbeddingModel(
  model: EmbeddingModel | undefined,
  providers: readonly KnownProvider[],
): { model?: EmbeddingModel, status?: string, details?: string } {
  if (!model?.id || !model.providerId)
    return { model, status: 'bothNotFound', details: 'No embedding model configured' }
  const { id, providerId } = model
  const offers = (provider?: KnownProvider) => provider?.models.some(offered => offered.id === id) ?? false
  const named = providers.find(provider => provider.id === providerId)
  // The default model is accepted without a look at the providers, so it need not appear in their
  // lists.
  if ((id === DEFAULT_EMBEDDING_MODEL_ID && providerId === DEFAULT_EMBEDDING_MODEL_PROVIDER_ID) || offers(named))
    return { model }
  // The first provider with the same model id wins, so the order of the providers decides if
  // several offer it.
  const other = providers.find(offers)
  if (other)
    return { model: { id, providerId: other.id }, status: 'providerRemapped', details: `Remapped from provider ${providerId} to ${other.id}` }
  return named
    ? { model, status: 'modelNotFound', details: `Model ${id} not found in provider ${providerId}` }
    : { model, status: 'bothNotFound', details: `Model ${id} and provider ${providerId} not found` }
}

type Lists = Partial<
  Pick<KnowledgeStackRow, 'files' | 'folders' | 'notes' | 'youTubeLinks' | 'webLinks' | 'conversations' | 'conversationProjects' | 'obsidianVaults'>
>

/** A stack's row as an archive brings it. Its sources lie elsewhere, so they are locked: what was composed from them stays. */
export function toStackRow(
  record: KnowledgeStackExportRecord,
  { folderId, workspaceSlug, providers, source = 'custom' }: { folderId: string, workspaceSlug: string, providers: readonly KnownProvider[], source?: string },
) {
  const { exportId, name, description, status, composeSettings, querySettings, composeStats, extras } = record as
    & KnowledgeStackExportRecord
    & Partial<KnowledgeStackRow>
    & { description?: string }
  const lists = record as Lists
  const vectorInfo = record.vectorInfo as KnowledgeStackVectorInfo | undefined
  // The stack's store was put into place under the same id.
  const id = exportId ?? record.id
  // Overwrites the processing status that an item had when it was exported. Anything but an array
  // becomes an empty list.
  const locked = <T extends object>(items: T[] | null | undefined) =>
    (Array.isArray(items) ? items : []).map(item => ({ ...item, processingStatus: 'lockedPermanent' }) as unknown as KnowledgeStackItem)
  // The export strips such paths already, but an archive may have been made by other means, so it
  // happens here again. Notes and vaults are not in this group and stay unlocked.
  const protectedLists = {
    files: locked(lists.files?.map(withoutPlace)),
    folders: locked(lists.folders?.map(asImportedFolder)),
    youTubeLinks: locked(lists.youTubeLinks?.map(withoutCache)),
    webLinks: locked(lists.webLinks?.map(withoutCache)),
    conversations: locked(lists.conversations),
    conversationProjects: locked(lists.conversationProjects),
  }
  const found = findEmbeddingModel(composeSettings?.embeddingModel, providers)
  const isClassic = record.vectorStore === 'pglite'
  // Removes the marks of pinned and archived stacks, which were set elsewhere.
  const marker = (!isClassic || isRecord(extras?.ks2))
    && { ...withKnowledgeStackV2Marker(extras ?? null).ks2 as object, vectorStore: isClassic ? 'pglite' : 'sqlite-vec', pinnedAt: null, archivedAt: null }
  // The provider in vectorInfo follows the remapping only if it was the same as in the compose
  // settings. If both name p1 and the model is now at p2, both change to p2; if vectorInfo names
  // p3, that stays.
  const isRemapped = found.status === 'providerRemapped' && vectorInfo?.embeddingProviderId === composeSettings?.embeddingModel?.providerId
  // The path of the store is rebuilt from the id and this workspace: id k5 in the workspace "main"
  // gives "data.ks/dbs/main/k5.db". The extras of the archive are spread first, so that the values
  // set after them prevail.
  return {
    id,
    title: name,
    text: description ?? '',
    source,
    sortOrder: -1,
    status: status ?? 'draft',
    folderId,
    ...protectedLists as Lists,
    notes: lists.notes ?? [],
    obsidianVaults: lists.obsidianVaults ?? [],
    composeSettings: { ...composeSettings ?? defaultComposeSettings, embeddingModel: found.model },
    querySettings: querySettings ?? {},
    composeStats,
    vectorInfo: vectorInfo
      && {
        ...vectorInfo,
        path: isClassic ? `data.vectors/${id}` : `data.ks/dbs/${workspaceSlug}/${id}.db`,
        ...isRemapped && { embeddingProviderId: found.model!.providerId },
      },
    extras: {
      ...extras,
      pinnedAt: undefined,
      archivedAt: undefined,
      ...marker && { ks2: marker },
      ...Object.values(protectedLists).some(items => items.length) && { hasProtectedContent: true },
      ...found.status && { embeddingMappingStatus: found.status, embeddingMappingDetails: found.details },
    },
  }
}
