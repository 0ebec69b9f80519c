/*
 * Turns the flat folder and stack rows into one nested tree. A map by folder id finds each parent,
 * so the rows may come in any order.
 */
import type { KnowledgeStackFolderRow, KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { folderName } from '#ui/core/texts/folderName.ts'

interface NodeBase { key: string, label: string, children: KnowledgeStackNode[], leaf: boolean }
export type KnowledgeStackNode
  = | NodeBase & { type: 'folder', data: KnowledgeStackFolderRow }
    | NodeBase & { type: 'knowledgeStack', data: KnowledgeStackRow }

/** Folders in folders, each with its stacks. Stacks of a folder that is gone have no place. */
export function buildKnowledgeStackTree(folders: readonly KnowledgeStackFolderRow[], stacks: readonly KnowledgeStackRow[]): KnowledgeStackNode[] {
  const nodes = new Map(folders.map(folder => [folder.id, {
    key: folder.id,
    type: 'folder' as const,
    label: folderName(folder),
    data: folder,
    children: [] as KnowledgeStackNode[],
    leaf: false,
  }]))
  const roots: KnowledgeStackNode[] = []
  // A folder without a parent, or whose parent is not in the list, becomes a root.
  for (const node of nodes.values())
    (nodes.get(node.data.folderParentId ?? '')?.children ?? roots).push(node)
  // Runs after the folders are linked, so subfolders come before stacks among a folder's children.
  for (const stack of stacks)
    nodes.get(stack.folderId ?? '')?.children.push({ key: stack.id, type: 'knowledgeStack', label: stack.title, data: stack, children: [], leaf: true })
  return roots
}
