/*
 * Maps agents and conversations to folders below one sessions folder, and finds which of those
 * hold anything. Searching cleans ids with the same function as building paths, so the two must
 * change together.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'

/**
 * "My Chat #1!" becomes "my-chat-1"; text with no usable character becomes "session".
 */
export const folderName = (text: string) => text.toLowerCase().replace(/[^a-z0-9_-]+/g, '-').replace(/^-+|-+$/g, '') || 'session'

export const sessionsFolder = (folder: string): string => join(folder, 'sessions')

/** Where an agent works that has no folder of the user's. */
export function conversationFolder(folder: string, agentId: string, conversationId?: string): string {
  // `join` skips an empty last part, which leaves the agent's own folder.
  return join(sessionsFolder(folder), folderName(agentId), conversationId ? folderName(conversationId) : '')
}

/** Where agents have left something in these conversations. */
export async function findFilledFolders(folder: string, conversationIds: readonly string[]): Promise<string[]> {
  // A folder that is missing or unreadable counts as empty.
  const namesIn = (path: string) => readdir(path).catch((): string[] => [])
  const names = new Set(conversationIds.map(folderName))
  const agents = (await namesIn(sessionsFolder(folder))).map(agentId => join(sessionsFolder(folder), agentId))
  const folders = (await Promise.all(agents.map(async agent => (await namesIn(agent)).filter(name => names.has(name)).map(name => join(agent, name))))).flat()
  const contents = await Promise.all(folders.map(namesIn))
  // `Promise.all` keeps the order, so an index means the same folder in both lists.
  return folders.filter((_, index) => contents[index]!.length > 0)
}
