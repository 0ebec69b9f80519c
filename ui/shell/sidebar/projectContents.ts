/*
 * Walks a project's contents recursively and turns the counts into one translated sentence. The
 * project that is itself deleted is not counted, as callers pass what lies in it.
 */
import type { ConversationTreeNode } from '#ui/data/projects/projectTree.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'

export function conversationsIn(nodes: readonly ConversationTreeNode[]): string[] {
  return nodes.flatMap(({ key, type, children }) => type === 'conversation' ? [key] : conversationsIn(children))
}

function countProjects(nodes: readonly ConversationTreeNode[]): number {
  // A project counts as one plus those inside it: a project that holds a conversation and another
  // project gives 2.
  return nodes.reduce((count, { type, children }) => type === 'project' ? count + 1 + countProjects(children) : count, 0)
}

/** What is deleted with a project, for the question before. Names also 0 conversations: all may have been archived. */
export function describeContents(nodes: readonly ConversationTreeNode[]): string {
  const counts = { projects: countProjects(nodes), conversations: conversationsIn(nodes).length }
  // Zero projects are left out of the list.
  const contents = Object.entries(counts).flatMap(([name, count]) =>
    count > 0 || name === 'conversations' ? t(`project.contents.${name}`, { count }, count) : [])
  return t('project.contents.goAlong', { contents: formatList(contents) })
}
