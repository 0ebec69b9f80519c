import { WorkspaceDatabaseClient } from '#ui/data/database/workspaceDatabaseClient.ts'
import { getWorkspaceDb, switchWorkspaceDatabase } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTexts } from '#ui/data/schema/conversations.ts'

const page = { WorkspaceDatabaseClient, getWorkspaceDb, switchWorkspaceDatabase, schemaConversationTexts }

/** What a test does in the page. */
export type DatabasePage = typeof page

Object.assign(globalThis, page)
