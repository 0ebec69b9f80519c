import type { KnowledgeStackFolderRow, KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { KnowledgeStackNode } from './stackTree.ts'
import { ref, shallowRef } from 'vue'
import { copyRecord } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { buildKnowledgeStackTree } from './stackTree.ts'

/** A stack that is being edited. A new one has no id yet, only the one that its row will get. */
export type KnowledgeStackForm = Omit<KnowledgeStackRow, 'id'> & { id?: string, newId?: string }

/** What the parts of the store share. */
export function createStacksState() {
  const knowledgeStacksById = shallowRef(new Map<string, KnowledgeStackRow>())
  const folders = shallowRef<KnowledgeStackFolderRow[]>([])
  const treeNodes = shallowRef<KnowledgeStackNode[]>([])
  const expandedKeys = ref<Record<string, boolean>>({})
  const selectedKnowledgeStackId = ref<string | null>(null)
  const selectedFolderId = ref<string | null>(null)
  const defaultFolderId = ref<string | null>(null)
  const currentForm = ref<KnowledgeStackForm | null>(null)
  const isNewDraft = ref(false)
  const isLoading = ref(false)
  const errorMessage = ref<string | null>(null)

  const rebuildTree = () => (treeNodes.value = buildKnowledgeStackTree(folders.value, [...knowledgeStacksById.value.values()]))

  /** Shows a stored stack everywhere. Texts that are being edited stay. */
  function applyUpdatedStack(stack: KnowledgeStackRow, keepsEdits = false): void {
    knowledgeStacksById.value = new Map(knowledgeStacksById.value).set(stack.id, stack)
    rebuildTree()
    if (currentForm.value?.id !== stack.id || isNewDraft.value)
      return
    const { title, text, folderId } = currentForm.value
    currentForm.value = { ...copyRecord(stack), ...keepsEdits && { title, text, folderId } }
  }

  /** Every operation tells its failure in the same way. */
  async function attempt<T>(run: () => Promise<T>, isQuiet = false): Promise<Result<T>> {
    isLoading.value ||= !isQuiet
    errorMessage.value = null
    const outcome = await Result.from(run)
    if (!isQuiet)
      isLoading.value = false
    if (outcome.isErr)
      errorMessage.value = outcome.error.message
    return outcome
  }

  return {
    knowledgeStacksById,
    folders,
    treeNodes,
    expandedKeys,
    selectedKnowledgeStackId,
    selectedFolderId,
    defaultFolderId,
    currentForm,
    isNewDraft,
    isLoading,
    errorMessage,
    rebuildTree,
    applyUpdatedStack,
    attempt,
  }
}

export type StacksState = ReturnType<typeof createStacksState>
