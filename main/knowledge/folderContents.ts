import type { Dirent } from 'node:fs'
import type { FolderContentsNode, FolderNode } from '#shared/channels/knowledgeSources.ts'
import type { IgnoreTest } from './ignoreRules.ts'
import type { SourceSurroundings } from './sourceWatches.ts'
import { access, constants, readdir, readFile, stat } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { lookup } from 'mime-types'
import { doesAnswer } from '#main/storage/silentDisks.ts'
import { CLOSED_FOLDER } from '#shared/channels/knowledgeSources.ts'
import { WORKSPACE_MARKER_FILE_NAME } from '#shared/channels/workspaceStorage.ts'
import { createIgnore, findIgnoreFile, isOwnData } from './ignoreRules.ts'

/** Enough to keep the disk busy. */
const FILES_AT_ONCE = 32

/** Network drives may have to wake up first. */
const DISK_PATIENCE_MS = 30_000

/** The program's own folders in a workspace's: they hold files that were attached to chats, even those that were never sent. */
const WORKSPACE_FOLDERS = ['attachments', 'arriving', 'knowledge-stack-items']

/** All files and folders below one, marked where rules leave them out. */
export async function listFolderContents(
  folder: string,
  rules: string | undefined,
  { settings: { userDataPath }, log }: SourceSurroundings,
): Promise<FolderContentsNode[]> {
  if (!isAbsolute(folder))
    throw new Error('Folder path must be absolute')
  if (!await doesAnswer(folder, DISK_PATIENCE_MS))
    throw new Error('The folder\'s disk does not answer')
  await access(folder, constants.R_OK).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'ENOENT' ? new Error('Folder not found') : error.code === 'EACCES' ? new Error('Permission denied') : error
  })

  async function list(path: string, base: string, inherited: IgnoreTest): Promise<FolderContentsNode[]> {
    const entries = (await readdir(path, { withFileTypes: true })).filter(entry => entry.isDirectory() || entry.isFile())
    const ignoreFile = findIgnoreFile(entries.filter(entry => entry.isFile()).map(({ name }) => name))
    const ownTest = ignoreFile && createIgnore(await readFile(join(path, ignoreFile), 'utf8').catch(() => log.warn('Rules that cannot be read:', path) ?? ''))
    const isWorkspace = entries.some(({ name }) => name === WORKSPACE_MARKER_FILE_NAME)
    const isIgnored: IgnoreTest = (name, isFolder) => inherited(name, isFolder) || (ownTest ? ownTest(name.slice(base.length), isFolder) : false)
    const nodes: FolderContentsNode[] = []
    for (let start = 0; start < entries.length; start += FILES_AT_ONCE) {
      const next = entries.slice(start, start + FILES_AT_ONCE)
      nodes.push(...await Promise.all(next.map(entry => entry.isFile() ? describeFile(entry, path, base, isIgnored) : undefined)) as FolderContentsNode[])
    }
    for (const [index, entry] of entries.entries()) {
      if (entry.isFile())
        continue
      const name = base + entry.name
      const entryPath = join(path, entry.name)
      const ignored = isIgnored(name, true) || isOwnData(entryPath, userDataPath) || (isWorkspace && WORKSPACE_FOLDERS.includes(entry.name))
      // Ignored folders are not read: no rule can bring back what lies in them, and they may be huge.
      const node = { name: entry.name, path: entryPath, ignored }
      nodes[index] = ignored ? { ...node, children: [] } : await describeFolder(node, `${name}/`, isIgnored)
    }
    return nodes
  }

  async function describeFolder(node: Omit<FolderNode, 'children'>, base: string, isIgnored: IgnoreTest): Promise<FolderContentsNode> {
    try {
      return { ...node, children: await list(node.path, base, isIgnored) }
    }
    catch (error) {
      // Any other failure ends the listing: when a disk goes away, its files would seem to be deleted.
      if (!['EACCES', 'EPERM'].includes((error as NodeJS.ErrnoException).code ?? ''))
        throw error
      return { ...node, mimeType: CLOSED_FOLDER, mtimeMs: 0 }
    }
  }

  async function describeFile(entry: Dirent, folderPath: string, base: string, isIgnored: IgnoreTest): Promise<FolderContentsNode> {
    const path = join(folderPath, entry.name)
    const facts = await stat(path).then(({ size, mtimeMs }) => ({ size, mtimeMs }), () => log.warn('Failed to stat file', path))
    return { name: entry.name, path, ignored: isIgnored(base + entry.name, false), mimeType: lookup(entry.name) || 'text/plain', ...facts }
  }

  return list(folder, '', createIgnore(rules))
}
