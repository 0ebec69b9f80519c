/*
 * Keeps one state for each kind of context that a message has, and joins it with the kind for
 * display. A watcher on the message's references starts a fresh state when one changes; opening a
 * kind or its need for attention then starts the reading. Answers are matched to the state by its
 * key, so one for an older reference is dropped.
 */
import type { MessageNode } from '../../tree/messageNode.ts'
import type { MessageContextKind } from './messageContexts.ts'
import { computed, shallowReactive, watch } from 'vue'
import { Result } from '#ui/core/result.ts'
import { additions } from '#ui/core/room.ts'

interface ContextState {
  /** The message, and what it refers to. */
  key: string
  isOpen: boolean
  isLoading: boolean
  error?: Error
  /** Null when it is gone from the workspace. */
  data?: unknown
}

export interface ShownContext extends ContextState { kind: MessageContextKind, count?: number }

/** What one message has of each kind of context, and what was read of it. */
export function useMessageContexts(node: () => MessageNode) {
  const kinds = additions('messageContexts').sort((a, b) => a.order - b.order)
  // Only replaced entries are noticed, so states are never changed in place but set anew through
  // `change`.
  const states = shallowReactive(new Map<string, ContextState>())
  const change = (id: string, changes: Partial<ContextState>) => void states.set(id, { ...states.get(id)!, ...changes })
  const keyOf = (kind: MessageContextKind) => `${node().id} ${kind.referenceOf(node())}`
  const present = computed(() => kinds.filter(kind => kind.referenceOf(node())))

  async function load(kind: MessageContextKind): Promise<void> {
    const { key, isLoading } = states.get(kind.id)!
    // One read at a time for each reference; a second request during it is ignored.
    if (isLoading || !kind.load)
      return
    change(kind.id, { isLoading: true, error: undefined })
    const loaded = await Result.from(async () => (await kind.load!(node())).unwrap())
    const state = states.get(kind.id)
    // The message or its reference changed during the read, and the new state has its own loading
    // flag.
    if (state?.key !== key)
      return
    if (loaded.isErr)
      return change(kind.id, { isLoading: false, error: loaded.error })
    // Null marks data that were read but are gone, while undefined means not read yet, on which
    // `toggle` relies.
    const data = loaded.value ?? null
    // Only the first read may open the kind by itself, so a refresh does not reopen what the user
    // has closed.
    const isFirst = state.data === undefined
    change(kind.id, { isLoading: false, data, isOpen: state.isOpen || (isFirst && data !== null && kind.needsAttention?.(data) === true) })
  }

  // Joined into one string, so that the watcher runs only when a key differs, not whenever the
  // list is computed anew.
  watch(() => present.value.map(keyOf).join('\n'), () => {
    for (const kind of present.value) {
      const key = keyOf(kind)
      const before = states.get(kind.id)
      if (before?.key === key)
        continue
      // Stays open when a growing reply finds more; another message begins closed.
      const isOpen = before?.isOpen === true && before.key.startsWith(`${node().id} `)
      // Leaves out data and error, which belonged to the former reference.
      states.set(kind.id, { key, isOpen, isLoading: false })
      if (isOpen || kind.needsAttention)
        void load(kind)
    }
  }, { immediate: true })

  const contexts = computed(() => present.value.map((kind): ShownContext => {
    const state = states.get(kind.id)!
    return { ...state, kind, isOpen: kind.folding ? !kind.folding.isFolded(node()) : state.isOpen, count: kind.count?.(node(), state.data) }
  }))

  function toggle({ kind, isOpen, data }: ShownContext): void {
    // The present openness is the new folded state: what is open becomes folded.
    if (kind.folding)
      return kind.folding.fold(node(), isOpen)
    change(kind.id, { isOpen: !isOpen })
    // After a failed read the data are still undefined, so opening again tries once more.
    if (!isOpen && data === undefined)
      void load(kind)
  }

  return { contexts, toggle, load }
}
