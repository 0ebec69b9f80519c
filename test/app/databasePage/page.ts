import { createPinia, setActivePinia } from 'pinia'
import { searchConversationTexts } from '#ui/data/conversations/conversationTexts.ts'
import { WorkspaceDatabaseClient } from '#ui/data/database/workspaceDatabaseClient.ts'
import { getWorkspaceDb, switchWorkspaceDatabase } from '#ui/data/database/workspaceDb.ts'
import { unzipToOpfsDirectory, zipFolderForDownload } from '#ui/data/files/fileArchives.ts'
import { listOpfsDirectory } from '#ui/data/files/opfsFiles.ts'
import { copyWorkspaceFile, deleteWorkspaceFile, getWorkspaceFile, readWorkspaceTextFile, writeWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { schemaConversationTexts } from '#ui/data/schema/conversations.ts'
import { openBackup } from '#ui/data/workspaces/archives/allData.ts'
import { packBrowserWorkspaces } from '#ui/data/workspaces/archives/browserArchives.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'

setActivePinia(createPinia())

const page = {
  WorkspaceDatabaseClient,
  getWorkspaceDb,
  switchWorkspaceDatabase,
  schemaConversationTexts,
  searchConversationTexts,
  useWorkspacesStore,
  packBrowserWorkspaces,
  openBackup,
  unzipToOpfsDirectory,
  zipFolderForDownload,
  listOpfsDirectory,
  copyWorkspaceFile,
  deleteWorkspaceFile,
  getWorkspaceFile,
  readWorkspaceTextFile,
  writeWorkspaceFile,
}

/** What a test does in the page. */
export type DatabasePage = typeof page

Object.assign(globalThis, page)
