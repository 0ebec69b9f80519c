/** Paths that a stack keeps of its sources. They mean nothing on other machines, and hold the user's name. */
export const MACHINE_PATHS = ['filePath', 'storagePath', 'opfsPath', 'sourceFolder', 'sourceFolderPath']

/** A stack's row as an archive carries it; the desktop process reads only what is named here. */
export interface KnowledgeStackExportRecord {
  id: string
  name: string
  /** The id under which the stack is restored. */
  exportId?: string
  originalId?: string
  exportVersion?: string
  extras?: unknown
  /** Set when an archive is read: the kind of store that the stack has here. */
  vectorStore?: 'sqlite-vec' | 'pglite'
  vectorInfo?: { dimensions?: number, [field: string]: unknown }
  [field: string]: unknown
}

interface ArchiveFacts {
  version: string
  exportDate: string
  vornVersion?: string
  knowledgeStackVersion?: number
  workspaceSlug?: string
}

export interface KnowledgeStackFolderExport {
  info: { id: string, name: string, parentId?: string, createdAt?: string }
  knowledgeStacks: KnowledgeStackExportRecord[]
  subfolders: []
}

export type KnowledgeStackExportMetadata
  = | ArchiveFacts & { exportType: 'single', data: { knowledgeStack: KnowledgeStackExportRecord } }
    | ArchiveFacts & { exportType: 'folder', data: { folder: KnowledgeStackFolderExport } }

export interface KnowledgeStackExportProgress {
  exportId: string
  exportStatus?: 'preparing' | 'exporting' | 'completed' | 'error'
  stage?: 'preparing' | 'exporting' | 'archiving' | 'finalizing'
  /** In percent. */
  overallProgress?: number
  /** A stack of a folder, with its own status and progress. */
  itemId?: string
  status?: 'processing' | 'completed' | 'skipped'
  progress?: number
  error?: string
}

export interface KnowledgeStackImportProgress {
  importId: string
  importStatus?: 'importing'
  stage?: 'extracting' | 'validating' | 'restoring' | 'finalizing'
  overallProgress?: number
}

export interface KnowledgeStackImportRequest {
  importId: string
  filePath: string
  /** Without one: the workspace that the archive names. */
  workspaceSlug?: string
  /**
   * The stacks that the workspace has: their stores stay as they are, and any other one may be replaced.
   * Without the list no existing store is replaced, and one of an older version never is.
   */
  knownStackIds?: string[]
}

export type KnowledgeStackImportResult
  /** `missing` names the stacks of a folder for which the archive has no data; `metadata` leaves them out. */
  = | { success: true, count: number, metadata: KnowledgeStackExportMetadata, missing: string[] }
    | { success: false, error: string }

export interface KnowledgeArchiveRequests {
  /** Null when the dialog is cancelled. */
  'knowledgeStackV2:selectImportFile': () => string | null
  'knowledgeStackV2:selectExportPath': (request: { defaultFileName: string }) => string | null
  'knowledgeStackV2:export': (
    request: { metadata: KnowledgeStackExportMetadata, outputPath: string, exportId: string },
  ) => { success: true } | { success: false, error: string }
  'knowledgeStackV2:import': (request: KnowledgeStackImportRequest) => KnowledgeStackImportResult
  /** The downloaded file's path; null when it could not be had. */
  'knowledgeStackV2:downloadImportFile': (request: { url: string, importId: string }) => string | null
}

export interface KnowledgeArchiveMessages {
  'knowledgeStackV2:cancelExport': (request: { exportId: string }) => void
  'knowledgeStackV2:skipExportItem': (request: { exportId: string, itemId: string }) => void
  'knowledgeStackV2:cancelImport': (request: { importId: string }) => void
}

export interface KnowledgeArchiveEvents {
  'knowledgeStackV2:exportProgress': KnowledgeStackExportProgress
  'knowledgeStackV2:importProgress': KnowledgeStackImportProgress
}
