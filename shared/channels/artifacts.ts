import type { ArtifactIdentity, ArtifactType, ArtifactUploadProgress } from '../cloud/artifactsApiClient.ts'
import type { KnowledgeStackExportMetadata, KnowledgeStackImportResult } from './knowledgeArchives.ts'

/** What the user's team shares. */
export const ARTIFACTS_IPC_CHANNELS = {
  SHARE_TO_CLOUD: 'artifacts:shareToCloud',
  SYNC_FOLDER_TO_CLOUD: 'artifacts:syncFolderToCloud',
  IMPORT_FROM_CLOUD: 'artifacts:importFromCloud',
  UPLOAD_JSON_LIST: 'artifacts:uploadJsonList',
  CANCEL_UPLOAD: 'artifacts:cancelUpload',
  UPLOAD_PROGRESS: 'artifacts:uploadProgress',
  DOWNLOAD_PROGRESS: 'artifacts:downloadProgress',
} as const

/** The account service, and the login of the user who calls it. */
export interface AccountAccess { apiBaseUrl: string, authToken?: string }

export interface ShareToCloudRequest extends AccountAccess {
  teamId: string
  artifactType: ArtifactType
  scope: ArtifactIdentity['scope']
  name: string
  /** The stack's own when it is missing. */
  itemId?: string
  exportMetadata: KnowledgeStackExportMetadata
}

export interface FolderSyncRequest extends AccountAccess {
  items: { identity: ArtifactIdentity, name: string, exportMetadata: KnowledgeStackExportMetadata }[]
}

export interface JsonListUploadRequest extends AccountAccess {
  /** One with the id "manifest" lists the others; it goes last and names only those that arrived. */
  items: { identity: ArtifactIdentity, name: string, contentBase64: string, contentType?: string }[]
}

export interface ImportFromCloudRequest extends AccountAccess {
  teamId: string
  artifactType: ArtifactType
  scope: ArtifactIdentity['scope']
  folderId?: string
  itemId?: string
  name: string
  workspaceSlug?: string
}

export interface ArtifactUploadReport {
  /** Nothing failed. */
  ok: boolean
  /** Without the manifest. */
  uploaded: number
  uploadedIncludingManifest?: number
  failed: number
  errors: { itemId?: string, name: string, error: string }[]
}

export interface ArtifactsRequests {
  [ARTIFACTS_IPC_CHANNELS.SHARE_TO_CLOUD]: (request: ShareToCloudRequest) => { ok: true } | { ok: false, cancelled: true }
  [ARTIFACTS_IPC_CHANNELS.SYNC_FOLDER_TO_CLOUD]: (request: FolderSyncRequest) => ArtifactUploadReport
  /** Puts the stores into place; the caller adds the rows to the workspace. No screen uses this yet. */
  [ARTIFACTS_IPC_CHANNELS.IMPORT_FROM_CLOUD]: (request: ImportFromCloudRequest) => { ok: true, result: KnowledgeStackImportResult }
  [ARTIFACTS_IPC_CHANNELS.UPLOAD_JSON_LIST]: (request: JsonListUploadRequest) => ArtifactUploadReport
}

export interface ArtifactsMessages {
  [ARTIFACTS_IPC_CHANNELS.CANCEL_UPLOAD]: (request: { itemId: string }) => void
}

export interface ArtifactsEvents {
  [ARTIFACTS_IPC_CHANNELS.UPLOAD_PROGRESS]: Partial<ArtifactUploadProgress> & { objectKey: string, itemId: string, name: string, error?: string }
  [ARTIFACTS_IPC_CHANNELS.DOWNLOAD_PROGRESS]: { objectKey: string, bytesReceived: number, totalBytes?: number, percent?: number }
}
