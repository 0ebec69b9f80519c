import type { KindFlags } from '#ui/core/conversations/conversationKinds.ts'
import type { FeatureChatHandoff } from '#ui/core/conversations/featureChatHandoff.ts'
import type { ConversationTextRow } from '#ui/data/schema/schema.ts'
import type { ChatSplit } from './chatSplit.ts'
import { computed, nextTick, reactive, ref, shallowRef, watch } from 'vue'
import { flagsOfKind, kindOfFlags } from '#ui/core/conversations/conversationKinds.ts'
import { generateId } from '#ui/core/generateId.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '#ui/data/folders.ts'
import { keepSplit } from './splitState.ts'

export interface ActiveConversation
  extends
  KindFlags,
  Pick<ConversationTextRow, 'id' | 'title'>,
  Partial<Pick<ConversationTextRow, 'archivedAt' | 'lastActivityAt' | 'extras' | 'shadowPersonaSettings'>>
{
  projectId: string
  /** The conversation exists in memory only. */
  isTransient: boolean
}

export interface NewConversation extends Partial<KindFlags> {
  conversationId?: string
  projectId?: string | null
  featureChatHandoff?: FeatureChatHandoff | null
}

export function unsavedConversation({ conversationId, projectId, ...kind }: NewConversation = {}): ActiveConversation {
  return {
    ...flagsOfKind(),
    ...kind,
    id: conversationId?.trim() || generateId(),
    projectId: projectId || DEFAULT_ORPHANAGE_PROJECT_ID,
    title: '',
    isTransient: true,
    archivedAt: null,
  }
}

export type SessionState = ReturnType<typeof createSessionState>

/** What the parts of the session share. */
export function createSessionState() {
  const activeConversation = ref<ActiveConversation>(unsavedConversation())
  const availableSplits = ref<ChatSplit[]>([])
  /** Texts that a split's composer takes over when it first shows. */
  const promptHolds = reactive(new Map<string, string>())
  /** Ends with the latest saving of a whole conversation or of an added split, however that goes. */
  const saving = shallowRef<Promise<unknown>>(Promise.resolve())
  /** The load of the conversation that the user wants. Until it ends, the one before, or none, still shows. */
  const arrival = shallowRef<Promise<unknown>>()
  const findSplit = (id: string) => availableSplits.value.find(split => split.id === id)

  /** Of each split that shows, what lets go of its state. */
  const letGo = new Map<string, () => void>()
  // At once: what goes on in a new split may end before the next tick, and would take the state with it.
  watch(() => availableSplits.value.map(({ id }) => id), (ids) => {
    for (const id of ids) {
      if (!letGo.has(id))
        letGo.set(id, keepSplit(id))
    }
  }, { flush: 'sync' })

  /** Lets go of splits that left once no screen is bound to them any more. */
  async function replaceSplits(splits: ChatSplit[]): Promise<void> {
    const outgoing = availableSplits.value.filter(({ id }) => !splits.some(split => split.id === id))
    availableSplits.value = splits
    if (outgoing.length === 0)
      return
    await nextTick()
    for (const { id } of outgoing.filter(split => !findSplit(split.id))) {
      letGo.get(id)?.()
      letGo.delete(id)
    }
  }

  return {
    activeConversation,
    availableSplits,
    promptHolds,
    saving,
    arrival,
    kind: computed(() => kindOfFlags(activeConversation.value)),
    visibleSplits: computed(() => availableSplits.value.filter(({ extras }) => !extras?.isHidden)),
    findSplit,
    replaceSplits,
  }
}
