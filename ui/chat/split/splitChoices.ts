import type { EventBusKey } from '@vueuse/core'
import type { DeletedKind } from '#ui/core/deletions.ts'
import type { SyncMessage } from '#ui/core/symbols.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { ChatSplit, SplitAttributes } from '../session/chatSplit.ts'
import { useEventBus } from '@vueuse/core'
import { onScopeDispose, shallowReactive, shallowReadonly, watch } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { SPLIT_CHOICES } from '#ui/data/schema/splitChoices.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { defineScopedStore } from './scopedStore.ts'
import { takesOverFrom } from './syncedNeighbours.ts'

export type SplitChoices = Pick<Required<SplitAttributes>, typeof SPLIT_CHOICES[number]>

/** The list with one more, before those that follow it in an order of ids. Of an id that stands there twice, the last place counts. */
export function withAttachment(list: readonly AttachmentReference[], added: AttachmentReference, order: readonly string[]): AttachmentReference[] {
  const others = list.filter(({ id }) => id !== added.id)
  const following = order.slice(order.lastIndexOf(added.id) + 1)
  const place = others.findIndex(({ id }) => following.includes(id))
  return others.toSpliced(place < 0 ? others.length : place, 0, added)
}

/** Tells the neighbours only of added and removed files: each split keeps those that it had before. */
function announceAttachments(before: AttachmentReference[], after: AttachmentReference[], originId: string): void {
  const isIn = (list: AttachmentReference[]) => ({ id }: AttachmentReference) => list.some(other => other.id === id)
  const added = after.filter(attachment => attachment.isSelected && !isIn(before)(attachment))
  const idsToDetach = before.filter(attachment => !isIn(after)(attachment)).map(({ id }) => id)
  if (added.length > 0)
    useEventBus(BUS_MESSAGES.SYNC_ATTACHMENTS).emit({ attachments: added.map(attachment => ({ ...attachment, isSelected: true })), originId, firstSync: true })
  if (idsToDetach.length > 0)
    useEventBus(BUS_MESSAGES.DETACH_ATTACHMENTS).emit({ idsToDetach, originId })
}

/** How the neighbours in sync are told of a choice; null for what belongs to its split alone. */
const announce: { [K in keyof SplitChoices]: ((after: SplitChoices[K], originId: string, before: SplitChoices[K]) => void) | null } = {
  attachments: (after, originId, before) => announceAttachments(before ?? [], after ?? [], originId),
  rtdInfo: (rtdInfo, originId) => useEventBus(BUS_MESSAGES.SYNC_RTD).emit({ rtdInfo, originId }),
  toolsetsInfo: (toolsetsInfo, originId) => useEventBus(BUS_MESSAGES.SYNC_TOOLSETS).emit({ toolsetsInfo, originId }),
  knowledgeStacksInfo: (knowledgeStacksInfo, originId) => useEventBus(BUS_MESSAGES.SYNC_KNOWLEDGE_STACKS).emit({ knowledgeStacksInfo, originId }),
  liveContextsInfo: (liveContextsInfo, originId) => useEventBus(BUS_MESSAGES.SYNC_LIVE_CONTEXTS).emit({ liveContextsInfo, originId }),
  personaInfo: (personaInfo, originId) => useEventBus(BUS_MESSAGES.SYNC_PERSONA).emit({ personaId: personaInfo?.id ?? null, personaInfo, originId }),
  userPersonaInfo: (userPersonaInfo, originId) => useEventBus(BUS_MESSAGES.SYNC_USER_PERSONA).emit({ userPersonaInfo, originId }),
  crewInfo: null,
}

/**
 * The choices of one split: from its row, from what opened it or from its project, and kept in its row.
 * Under any other id, such as that of a form, they exist in memory only and reach no chat.
 */
export const useSplitChoices = defineScopedStore((splitId) => {
  const session = useActiveTextConversationSession()
  const findSplit = () => session.availableSplits.find(({ id }) => id === splitId)
  const touched = new Set<keyof SplitChoices>()
  const chosen = shallowReactive(Object.fromEntries(SPLIT_CHOICES.map(key => [key, null])) as unknown as SplitChoices)

  // The session's split is the original. A split that was left keeps its choices for what it is still sending.
  let known: ChatSplit | undefined
  watch(findSplit, split => known = split ?? known, { immediate: true, flush: 'sync' })
  for (const key of SPLIT_CHOICES)
    watch(() => findSplit()?.[key], value => findSplit() && Object.assign(chosen, { [key]: value ?? null }), { immediate: true, flush: 'sync' })

  /** Sets a choice without telling the neighbours. Answers whether it was stored. */
  async function load<K extends keyof SplitChoices>(key: K, value: SplitChoices[K] | undefined): Promise<boolean> {
    touched.add(key)
    if (findSplit())
      return session.setChatSplitAttributesByKey(splitId, key, value ?? null)
    Object.assign(chosen, { [key]: value ?? null })
    // Stores the choice also for a split that the user has left, and may open again.
    return !known || known.renderingProps.isTransient || (await updateConversationTextChatSplit(splitId, { [key]: value ?? null })).isOk
  }

  /** The user's own choice: neighbours in sync take it over. */
  function choose<K extends keyof SplitChoices>(key: K, value: SplitChoices[K]): Promise<boolean> {
    const before = chosen[key]
    const stored = load(key, value)
    announce[key]?.(value, splitId, before)
    return stored
  }

  // Deleted personas and crews are handled by their room, which tells the user.
  const forget = (kind: DeletedKind, without: (ids: string[]) => unknown) => onScopeDispose(onDeleted(kind, without))
  const rest = (ids: readonly string[], deleted: string[]) => ids.filter(id => !deleted.includes(id))
  forget('attachment', ids => chosen.attachments?.some(({ id }) => ids.includes(id))
    && load('attachments', chosen.attachments.filter(({ id }) => !ids.includes(id))))
  forget('toolset', ids => chosen.toolsetsInfo?.toolsetIds.some(id => ids.includes(id))
    && load('toolsetsInfo', { ...chosen.toolsetsInfo, toolsetIds: rest(chosen.toolsetsInfo.toolsetIds, ids) }))
  forget('knowledgeStack', ids => chosen.knowledgeStacksInfo?.knowledgeStackIds.some(id => ids.includes(id))
    && load('knowledgeStacksInfo', { ...chosen.knowledgeStacksInfo, knowledgeStackIds: rest(chosen.knowledgeStacksInfo.knowledgeStackIds, ids) }))
  forget('liveContext', ids => chosen.liveContextsInfo?.liveContextIds.some(id => ids.includes(id))
    && load('liveContextsInfo', { ...chosen.liveContextsInfo, liveContextIds: rest(chosen.liveContextsInfo.liveContextIds, ids) }))

  const hear = <T extends SyncMessage>(bus: EventBusKey<T>, take: (message: T) => unknown) =>
    onScopeDispose(useEventBus(bus).on(message => takesOverFrom(splitId, message.originId) && take(message)))
  hear(BUS_MESSAGES.SYNC_ATTACHMENTS, ({ attachments, originId }) => {
    const order = session.availableSplits.find(({ id }) => id === originId)?.attachments?.map(({ id }) => id) ?? []
    return load('attachments', attachments.reduce((list, added) => withAttachment(list, added, order), chosen.attachments ?? []))
  })
  hear(BUS_MESSAGES.DETACH_ATTACHMENTS, ({ idsToDetach }) => load('attachments', (chosen.attachments ?? []).filter(({ id }) => !idsToDetach.includes(id))))
  hear(BUS_MESSAGES.SYNC_RTD, ({ rtdInfo }) => load('rtdInfo', rtdInfo as SplitChoices['rtdInfo']))
  hear(BUS_MESSAGES.SYNC_TOOLSETS, ({ toolsetsInfo }) => load('toolsetsInfo', toolsetsInfo as SplitChoices['toolsetsInfo']))
  hear(BUS_MESSAGES.SYNC_KNOWLEDGE_STACKS, ({ knowledgeStacksInfo }) => load('knowledgeStacksInfo', knowledgeStacksInfo as SplitChoices['knowledgeStacksInfo']))
  hear(BUS_MESSAGES.SYNC_LIVE_CONTEXTS, ({ liveContextsInfo }) => load('liveContextsInfo', liveContextsInfo as SplitChoices['liveContextsInfo']))
  hear(
    BUS_MESSAGES.SYNC_PERSONA,
    ({ personaId, personaInfo }) => load('personaInfo', personaInfo as SplitChoices['personaInfo'] ?? (personaId ? { id: personaId } : null)),
  )
  hear(BUS_MESSAGES.SYNC_USER_PERSONA, ({ userPersonaInfo }) => load('userPersonaInfo', userPersonaInfo as SplitChoices['userPersonaInfo']))

  return {
    chosen: shallowReadonly(chosen),
    load,
    choose,
    /** Also true for a choice that was switched off. */
    wasChosen: (key: keyof SplitChoices) => touched.has(key) || chosen[key] !== null,
    /** Resolves when a new split has what its project hands to it. */
    untilLoaded: session.untilInherited,
  }
})

/** The attachments that are sent with the next prompt. */
export function selectedAttachments(splitId: string): AttachmentReference[] {
  return (useSplitChoices(splitId).chosen.attachments ?? []).filter(({ isSelected }) => isSelected)
}
