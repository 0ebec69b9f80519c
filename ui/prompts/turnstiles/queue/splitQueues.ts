import type { EffectScope } from 'vue'
import type { SplitPersona } from '#ui/chat/send/personas/personaAnswers.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { TurnstileQueue, TurnstileSyncState } from './turnstileQueue.ts'
import { until, useEventBus } from '@vueuse/core'
import { effectScope } from 'vue'
import { isSplitBusy, keepSplit, onSplitCleanup } from '#ui/chat/session/splitState.ts'
import { selectedAttachments } from '#ui/chat/split/splitChoices.ts'
import { takesOverFrom } from '#ui/chat/split/syncedNeighbours.ts'
import { activeDescendants, isUserPrompt } from '#ui/chat/tree/messageNode.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { useSplitAttachmentsStore } from '#ui/context/store/splitAttachmentsStore.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { onBeforeQuit } from '#ui/core/page/onBeforeQuit.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { listPersonas } from '#ui/data/personas/personas.ts'
import { resolvePersonaVersion } from '#ui/data/personas/personaVersions.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { createTurnstileQueue } from './turnstileQueue.ts'

interface KeptQueue {
  queue: TurnstileQueue
  /** Holds the queue's watchers, and ends with it. */
  scope: EffectScope
  /** Forgets the queue when its split is left, unless steps wait in it. */
  leave: () => void
}

const queues = new Map<string, KeptQueue>()
let isWatching = false

async function findPersona(id: string): Promise<SplitPersona | undefined> {
  const persona = (await listPersonas()).unwrap().find(row => row.id === id)
  return persona && (await resolvePersonaVersion(persona)).unwrap()
}

function findObstacle({ id, providerId }: ModelInfo): string | undefined {
  return useLanguageModelsRegistryStore().isModelGone({ modelId: id, providerId }) ? t('turnstile.modelGone', { model: id }) : undefined
}

/** The prompt above the last reply. A prompt that still waits for a member of a crew is itself the last message. */
function findAnswered(splitId: string): string | undefined {
  const last = useMessageTree(splitId).findLastAnswer()
  return (last?.role === USER_ROLE ? last.id : last?.branchParentId) ?? undefined
}

/** A corrected reply may stand beside the one that was given, as a branch of its own. Of a crew the last one counts. */
function readReplyTo(splitId: string, messageId: string): string | undefined {
  const tree = useMessageTree(splitId)
  const answered = tree.findNodeInTree(messageId)
  const following = answered ? activeDescendants(answered, tree.activeLineagePath.value) : []
  const nextPrompt = following.findIndex(isUserPrompt)
  const reply = following.slice(0, nextPrompt < 0 ? undefined : nextPrompt).findLast(({ role }) => role === ASSISTANT_ROLE)
  return reply && getMessageContentText(reply.content)
}

async function takeFiles(splitId: string, isCurrent: () => boolean): Promise<AttachmentReference[]> {
  const { attachmentsStore } = useSplitAttachmentsStore(splitId)
  await attachmentsStore.untilArrived()
  if (!isCurrent())
    return []
  const files = copyRecord(selectedAttachments(splitId))
  void attachmentsStore.clearAttachmentsSelection()
  return files
}

function watchSurroundings(): void {
  if (isWatching)
    return
  isWatching = true
  const all = (act: (queue: TurnstileQueue) => void) => queues.forEach(({ queue }) => act(queue))
  // The next step would be written into the workspace that opens.
  onBeforeQuit(() => all(queue => queue.stop()))
  // In a locked workspace, the next step could not read its provider's key.
  useEventBus(BUS_MESSAGES.SYNC_ENCRYPTION_STATUS).on(() => useWorkspaceLockStore().isWorkspaceLocked && all(queue => queue.pause()))
  onDeleted('split', ids => ids.forEach((id) => {
    queues.get(id)?.queue.clear()
    forget(id)
  }))
}

function forget(splitId: string): void {
  queues.get(splitId)?.scope.stop()
  queues.delete(splitId)
}

function createQueue(splitId: string): KeptQueue {
  const queue = createTurnstileQueue({
    keepSplit: () => keepSplit(splitId),
    untilFree: () => until(() => isSplitBusy(splitId)).toBe(false),
    findPersona,
    findObstacle,
    findAnswered: () => findAnswered(splitId),
    readReplyTo: messageId => readReplyTo(splitId, messageId),
    takeFiles: isCurrent => takeFiles(splitId, isCurrent),
  })
  const kept = { queue, scope: effectScope(true), leave: () => queue.allQueuedEntries.value.length === 0 && forget(splitId) }
  queues.set(splitId, kept)
  return kept
}

/** The queue of a split. It outlasts the split's screens for as long as steps wait in it. */
export function useSplitTurnstileQueue(splitId: string): TurnstileQueue {
  watchSurroundings()
  const { queue, leave } = queues.get(splitId) ?? createQueue(splitId)
  onSplitCleanup(splitId, leave)
  return queue
}

/** Watches something for as long as the split has its queue. */
export const watchWithQueue = (splitId: string, watch: () => void): void => queues.get(splitId)?.scope.run(watch)

/** Puts a turnstile into the queue, also into those of the splits in sync. The user starts each queue. */
export function loadIntoQueue(splitId: string, turnstile: TurnstileSyncState): void {
  const loaded = { ...turnstile, loadId: crypto.randomUUID() }
  useSplitTurnstileQueue(splitId).applyTurnstileSyncState(loaded)
  useEventBus(BUS_MESSAGES.SYNC_TURNSTILE).emit({ ...loaded, originId: splitId })
}

/** Also loads the turnstiles that splits in sync load. Answers how to stop that. */
export function followLoadedTurnstiles(splitId: string): () => void {
  return useEventBus(BUS_MESSAGES.SYNC_TURNSTILE).on(({ originId, ...loaded }) => {
    if (takesOverFrom(splitId, originId))
      useSplitTurnstileQueue(splitId).applyTurnstileSyncState(loaded as TurnstileSyncState)
  })
}
