import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { WORKSPACE_MARKER_FILE_NAME } from '#shared/channels/workspaceStorage.ts'
import { folderName, sessionsFolder } from './conversationFolders.ts'

/** "agent-remains" belong to no conversation any more, or to a workspace whose disk is away. */
type Kind = 'agent-files' | 'agent-remains'
const ARCHIVED_NAME = /^(agent-files|agent-remains)\.([\w-]+)\.([\w-]+)$/

/** A copy of a workspace has the same conversations; its agents work in folders with another ending. */
function readEndings(databasePath: string): string[] {
  const marker = join(dirname(databasePath), WORKSPACE_MARKER_FILE_NAME)
  const copies: unknown = existsSync(marker) ? JSON.parse(readFileSync(marker, 'utf8'))?.extras?.agentFolders : undefined
  return ['', ...[copies ?? []].flat().map(copy => `-${copy}`)]
}

function readConversations(databasePath: string): string[] {
  const db = new DatabaseSync(databasePath, { readOnly: true, timeout: 5000 })
  try {
    // A workspace that has only just been made has no tables.
    const isThere = db.prepare(`SELECT 1 FROM sqlite_schema WHERE name = 'conversationTexts'`).get()
    return isThere ? db.prepare(`SELECT id FROM conversationTexts WHERE type = 'agentMode'`).all().map(({ id }) => String(id)) : []
  }
  finally {
    db.close()
  }
}

interface AgentFolder { agent: string, name: string, folder: string }

function foldersIn(path: string) {
  const entries = existsSync(path) ? readdirSync(path, { withFileTypes: true }) : []
  return entries.filter(entry => entry.isDirectory() && /^[\w-]+$/.test(entry.name)).map(({ name }) => name)
}

function listFolders(userDataPath: string): AgentFolder[] {
  const sessions = sessionsFolder(join(userDataPath, 'agents'))
  return foldersIn(sessions).flatMap(agent => foldersIn(join(sessions, agent)).map(name => ({ agent, name, folder: join(sessions, agent, name) })))
}

function byArchivedName(kind: Kind, folders: AgentFolder[]) {
  return Object.fromEntries(folders.map(({ agent, name, folder }) => [`${kind}.${agent}.${name}`, folder]))
}

/** Leads from the folders that the program has made for agents to their names in archives, and back. */
export function createArchivedFolders({ userDataPath, log }: { userDataPath: string, log: Pick<DesktopLogger, 'warn'> }) {
  return {
    foldersOfWorkspace(_slug: string, databasePath: string, root = userDataPath): Record<string, string> {
      const folders = listFolders(root)
      if (folders.length === 0)
        return {}
      try {
        const endings = readEndings(databasePath)
        const names = new Set(readConversations(databasePath).flatMap(id => endings.map(ending => folderName(id + ending))))
        return byArchivedName('agent-files', folders.filter(({ name }) => names.has(name)))
      }
      catch (error) {
        log.warn(`The agents' files of ${databasePath} are not known:`, error)
        return {}
      }
    },
    /** Also the files of deleted conversations, which the user was told to find there. */
    foldersOfAll: () => byArchivedName('agent-remains', listFolders(userDataPath)),
    placeOfFolder(_slug: string, archivedName: string): string | undefined {
      const [, kind, agent, name] = ARCHIVED_NAME.exec(archivedName) ?? []
      const place = agent && name ? join(sessionsFolder(join(userDataPath, 'agents')), agent, name) : undefined
      // Remains that are still on this machine may have grown since: they are not replaced.
      return place && kind === 'agent-remains' && existsSync(place) ? undefined : place
    },
  }
}
