/*
 * Loads the conversations and projects that pickers offer and derives lookups by id from them.
 * loadPickerData asks the room's answer for both lists and replaces the shared data as a whole,
 * after which the computed maps and records follow. Each call of the composable has its own data
 * and its own loading flag.
 */
import { computed, ref, shallowRef } from 'vue'
import { Result } from '#ui/core/result.ts'
import { answerOf } from '#ui/core/room.ts'

export interface ProjectOption { id: string, name: string, path: string, conversationCount: number }
export interface ConversationOption {
  id: string
  title: string
  projectId: string | null
  projectName: string | null
  projectPath: string | null
  lastActivityAt: string | null
  chatSplitsOrder: string[] | null
}
export interface PickerData { conversations: ConversationOption[], projects: ProjectOption[] }

declare module '#ui/core/room.ts' {
  interface Answers {
    /** The conversations and projects that can serve as sources of text. */
    fetchConversationOptions: () => Promise<Result<PickerData>>
  }
}

/**
 * When two entries share an id, the later one wins.
 */
const byId = <Entry extends { id: string }>(entries: Entry[]): Map<string, Entry> => new Map(entries.map(entry => [entry.id, entry]))

/** Conversations and projects for pickers. */
export function useConversationProjectPickerData() {
  // Shallow, so the computed lookups notice a new object here, but not a change inside its lists.
  const data = shallowRef<PickerData>({ conversations: [], projects: [] })
  const isLoading = ref(false)

  async function loadPickerData(): Promise<Result<PickerData>> {
    // A second call during a load gets an error at once and does not wait for the first. The flag
    // is set before the first await, so even calls in the same tick cannot both pass.
    if (isLoading.value)
      return Result.err(new Error('Loading'))
    isLoading.value = true
    try {
      // Without an answer in the room, the call succeeds with the data already held.
      const result = await answerOf('fetchConversationOptions')?.() ?? Result.ok(data.value)
      if (result.isOk)
        data.value = result.value
      return result
    }
    finally {
      isLoading.value = false
    }
  }

  return {
    data,
    isLoading,
    projectPathById: computed(() => Object.fromEntries(data.value.projects.map(({ id, path }) => [id, path]))),
    projectStatsById: computed(() => Object.fromEntries(data.value.projects.map(({ id, conversationCount }) => [id, { conversationCount }]))),
    conversationById: computed(() => byId(data.value.conversations)),
    projectById: computed(() => byId(data.value.projects)),
    loadPickerData,
  }
}
