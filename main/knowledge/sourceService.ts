/*
 * Connects the channels for folder contents and watches with the functions that do the work. All
 * handlers share one set of watches, so a stop finds what an earlier start has set under the same
 * stack and file or folder id. Starts pass on the outcome of the watch, while stops report success
 * once the watchers are closed, even if there was nothing to stop.
 */
import type { ThreadService } from '#main/threads/threadService.ts'
import type { KnowledgeSourceRequests } from '#shared/channels/knowledgeSources.ts'
import type { SourceSurroundings } from './sourceWatches.ts'
import { listFolderContents } from './folderContents.ts'
import { createSourceWatches } from './sourceWatches.ts'

export type SourceThreadFunctions = Pick<KnowledgeSourceRequests, | 'knowledgeStackV2:getFolderContents'
  | 'knowledgeStackV2:startFileWatch' | 'knowledgeStackV2:stopFileWatch' | 'knowledgeStackV2:stopAllFileWatches'
  | 'knowledgeStackV2:startFolderWatch' | 'knowledgeStackV2:stopFolderWatch' | 'knowledgeStackV2:stopAllFolderWatches'> & { stopAllWatches: () => void }

/**
 * The stop functions resolve to nothing, but their channels answer with a record.
 */
const done = () => ({ success: true }) as const

/** Folders may hold a hundred thousand files: walking and watching them takes its time. */
export function createService(surroundings: SourceSurroundings): ThreadService<SourceThreadFunctions> {
  // Created once for each service: a second set would not know the watches of the first and could
  // not end them.
  const watches = createSourceWatches(surroundings)
  return {
    'knowledgeStackV2:getFolderContents': (folder, rules) => listFolderContents(folder, rules, surroundings),
    'knowledgeStackV2:startFileWatch': ({ knowledgeStackId, fileId, filePath }) => watches.startFile(knowledgeStackId, fileId, filePath),
    'knowledgeStackV2:stopFileWatch': ({ knowledgeStackId, fileId }) => watches.stopFile(knowledgeStackId, fileId).then(done),
    'knowledgeStackV2:stopAllFileWatches': id => watches.stopFiles(id).then(done),
    'knowledgeStackV2:startFolderWatch': ({ knowledgeStackId, folderId, folderPath, ignoreRules }) =>
      watches.startFolder(knowledgeStackId, folderId, folderPath, ignoreRules),
    'knowledgeStackV2:stopFolderWatch': ({ knowledgeStackId, folderId }) => watches.stopFolder(knowledgeStackId, folderId).then(done),
    'knowledgeStackV2:stopAllFolderWatches': id => watches.stopFolders(id).then(done),
    'stopAllWatches': watches.stopAll,
    'stop': watches.stopAll,
  }
}
