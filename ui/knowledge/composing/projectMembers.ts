import type { KnowledgeStackFile, KnowledgeStackProject } from '#ui/data/schema/knowledgeRecords.ts'
import type { ConversationOption } from '../sources/conversationSources.ts'
import { countMessages, listConversationSourceOptions } from '../sources/conversationSources.ts'

/** A conversation, described like a file: its last activity and the number of its messages tell whether it has changed. */
export type ProjectMember = KnowledgeStackFile & { conversation: ConversationOption }

/** All conversations that a project and those below it hold now; nothing when it is gone. */
export async function listProjectMembers({ id, projectId }: KnowledgeStackProject): Promise<ProjectMember[] | undefined> {
  const { projects, conversations } = (await listConversationSourceOptions()).unwrap()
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
    conversation,
  }))
}
