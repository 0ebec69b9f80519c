import { readdir } from 'node:fs/promises'
import { join } from 'node:path'

const folderName = (text: string) => text.toLowerCase().replace(/[^a-z0-9_-]+/g, '-').replace(/^-+|-+$/g, '') || 'session'

/** Where an agent works that has no folder of the user's. */
export function conversationFolder(folder: string, agentId: string, conversationId?: string): string {
  return join(folder, 'sessions', folderName(agentId), conversationId ? folderName(conversationId) : '')
}

/** Where agents have left something in a conversation. */
export async function findFilledFolders(folder: string, conversationId: string): Promise<string[]> {
  const namesIn = (path: string) => readdir(path).catch((): string[] => [])
  const folders = (await namesIn(join(folder, 'sessions'))).map(agentId => conversationFolder(folder, agentId, conversationId))
  const names = await Promise.all(folders.map(namesIn))
  return folders.filter((_, index) => names[index]!.length > 0)
}
