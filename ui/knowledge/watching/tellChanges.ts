/*
 * Puts one or more notes about a stack's changed sources into a single notification, whose wording
 * depends on whether a compose is queued and on how many notes there are.
 */
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { SourceChange, WatchedItem } from './changedSources.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { scheduleOf } from './composeSchedule.ts'

export interface ChangeNote { item: WatchedItem, isQueued: boolean, members?: SourceChange['members'] }

export async function tellChanges(stack: KnowledgeStackRow, notes: ChangeNote[]): Promise<void> {
  // There must be at least one note, as an empty list throws here. The first one lends its name to
  // the message.
  const [{ item, members: ownMembers }] = notes as [ChangeNote]
  const isQueued = notes.some(note => note.isQueued)
  const values = { stack: stack.title, name: nameOfItem(item), count: notes.length, when: isQueued && t(`knowledgeStack.watch.when.${scheduleOf(stack)}`) }
  const what = t(`knowledgeStack.watch.${isQueued ? 'composeQueued' : 'marked'}${notes.length > 1 ? 'Many' : ''}`, values)
  // A note without members counts as one changed source: a file together with a folder that has 2
  // added and 1 changed gives 2 added, 2 changed and 0 removed.
  const sum = (kind: 'added' | 'changed' | 'removed') => notes.reduce((total, { members }) => total + (members ? members[kind] : Number(kind === 'changed')), 0)
  const members = notes.length > 1 ? { added: sum('added'), changed: sum('changed'), removed: sum('removed') } : ownMembers
  await useNotificationLogger().exposeInfo({
    message: members ? `${what}\n${t('knowledgeStack.watch.members', members)}` : what,
    metadata: { knowledgeStackId: stack.id, itemIds: notes.map(note => note.item.id) },
  })
}
