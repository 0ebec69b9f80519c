import { computed, ref, shallowRef } from 'vue'
import { Result } from '#ui/core/result.ts'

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
type PickerSource = () => Promise<Result<PickerData>>

let listOptions: PickerSource | undefined

/** The subsystem that knows conversations as sources of text offers their list here. */
export function registerConversationSourceOptions(source: PickerSource): void {
  listOptions = source
}

const byId = <Entry extends { id: string }>(entries: Entry[]): Map<string, Entry> => new Map(entries.map(entry => [entry.id, entry]))

/** Conversations and projects for pickers. */
export function useConversationProjectPickerData() {
  const data = shallowRef<PickerData>({ conversations: [], projects: [] })
  const isLoading = ref(false)

  async function loadPickerData(): Promise<Result<PickerData>> {
    if (isLoading.value)
      return Result.err(new Error('Loading'))
    isLoading.value = true
    try {
      const result = await listOptions?.() ?? Result.ok(data.value)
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
