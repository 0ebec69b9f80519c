import type { KnowledgeStackFile, KnowledgeStackProject } from '#ui/data/schema/knowledgeRecords.ts'
import type { ConversationOption } from '../sources/conversationSources.ts'
import { countMessages, listConversationSourceOptions } from '../sources/conversationSources.ts'
import { readFolderManifest } from '../sources/folderFiles.ts'
import { findDocumentsOfItems } from './itemDocument.ts'

/** A conversation, described like a file: its last activity and the number of its messages tell whether it has changed. */
export type ProjectMember = KnowledgeStackFile & { conversation: ConversationOption, isArchived: boolean }

/** All conversations that a project and those below it hold now; nothing when it is gone. */
export async function listProjectMembers({ id, projectId, archivedIds = [] }: KnowledgeStackProject): Promise<ProjectMember[] | undefined> {
  const { projects, conversations } = (await listConversationSourceOptions({ withArchived: true })).unwrap()
  if (!projects.some(project => project.id === projectId))
    return undefined
  const inside = conversations.filter(({ projectLineage }) => projectLineage.includes(projectId))
  const countOf = await countMessages(inside.map(conversation => conversation.id))
  return inside.map(conversation => ({
    id: `${id}::${conversation.id}`,
    path: conversation.id,
    name: conversation.title,
    size: countOf(conversation.id),
    lastModifiedAt: conversation.lastActivityAt ?? '',
    processingStatus: 'pending',
    isArchived: conversation.isArchived && !archivedIds.includes(conversation.id),
    conversation,
  }))
}

/** Notes which archived conversations a project's store holds, before that is deleted. What a lost store held is known by its manifest. */
export async function noteArchived(knowledgeStackId: string, workspaceSlug: string, project: KnowledgeStackProject): Promise<KnowledgeStackProject> {
  const stored = new Set(await findDocumentsOfItems(knowledgeStackId, [project]))
  const { completed } = await readFolderManifest({ workspaceSlug, knowledgeStackId, folderId: project.id }, project.projectId)
  const found = (await listProjectMembers(project) ?? []).filter(({ id, path, isArchived }) => isArchived && (stored.has(id) || completed[path]))
  return { ...project, archivedIds: [...project.archivedIds ?? [], ...found.map(({ path }) => path)] }
}
