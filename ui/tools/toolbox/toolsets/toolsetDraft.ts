/*
 * Holds the editable state of a new or existing toolset and turns it into what the store saves.
 * Edits go into one reactive state; from it come the values to save, the check whether saving is
 * possible, and a JSON text that is compared with the last saved one to tell whether there are
 * changes. The store's lists are loaded in the background, so the derived values fill in once the
 * tools are there. Saving passes the derived values on, never the raw state.
 */
import type { ToolRow, ToolsetRow } from '#ui/data/schema/schema.ts'
import type { ToolParameters } from '#ui/data/tools/tools.ts'
import type { ToolsetWithTools } from '#ui/data/tools/toolsets.ts'
import { computed, reactive, ref, watch } from 'vue'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { allowedFeatures } from '#ui/data/tools/toolsets.ts'
import { useToolsStore } from '../../library/toolsStore.ts'

/**
 * Picks these three fields, so that whatever else a link's config carries stays out of the draft
 * and out of the comparison for changes.
 */
const parametersOf = ({ args, env, customArgs }: ToolParameters): ToolParameters => copyRecord({ args, env, customArgs })

/** A toolset while it is written. */
export function useToolsetDraft({ toolset, folderId }: { toolset?: ToolsetWithTools, folderId: string }) {
  const store = useToolsStore()
  const links = toolset?.toolsToToolsets ?? []
  const state = reactive({
    name: toolset?.name ?? '',
    notes: toolset?.notes ?? '',
    selectedToolIds: links.map(({ toolId }) => toolId),
    /** By the tools' row ids; an unselected tool keeps them until the toolset is closed. */
    parameters: Object.fromEntries(links.flatMap(({ toolId, config }) => config ? [[toolId, parametersOf(config)]] : [])) as Record<string, ToolParameters>,
    features: Object.fromEntries(links.map(({ toolId, extras }) => [toolId, allowedFeatures(extras)])) as Record<string, string[]>,
  })
  const isSaving = ref(false)

  /** The toolset's tools come first. The order stays while the user changes the choice. */
  const order = ref<string[]>([])
  watch(() => store.tools, (tools) => {
    const isChosen = ({ id }: ToolRow) => Number(state.selectedToolIds.includes(id))
    // An empty list leaves the order empty, so the immediate run before loading fixes nothing and
    // the next change of the list sorts the tools.
    if (order.value.length === 0)
      order.value = tools.toSorted((a, b) => isChosen(b) - isChosen(a)).map(({ id }) => id)
  }, { immediate: true })
  void Promise.all([store.loadTools(), store.loadToolsets()])
  // A tool that is not in the order yet goes to the end: with three known IDs it gets place 3,
  // behind 0 to 2.
  const place = (id: string) => order.value.includes(id) ? order.value.indexOf(id) : order.value.length
  const tools = computed(() => store.tools.toSorted((a, b) => place(a.id) - place(b.id)))

  // The toolset's own row does not count, or an unchanged name could not be saved. A new toolset
  // has no ID, so it is compared with all rows.
  const isDuplicate = computed(() => store.toolsets.some(({ id, name }) => id !== toolset?.id && name === state.name.trim()))

  function select(toolId: string, isSelected: boolean): void {
    state.selectedToolIds = isSelected ? [...new Set([...state.selectedToolIds, toolId])] : state.selectedToolIds.filter(id => id !== toolId)
  }

  const setParameters = (toolId: string, parameters: ToolParameters) => void (state.parameters[toolId] = parameters)
  const setFeatures = (toolId: string, names: string[]) => void (state.features[toolId] = names)

  const values = computed(() => {
    // A link whose tool is gone stays in the state but is not saved.
    const selectedToolIds = state.selectedToolIds.filter(id => store.tools.some(tool => tool.id === id))
    // Leaves out tools without an entry, and those that are unselected though the state still has
    // their entries.
    const ofSelected = <T>(record: Record<string, T>): Record<string, T> =>
      Object.fromEntries(selectedToolIds.flatMap(id => id in record ? [[id, record[id]!]] : []))
    return copyRecord({
      toolset: { name: state.name.trim(), notes: state.notes.trim() || null },
      selectedToolIds,
      toolConfigsByToolId: ofSelected(state.parameters),
      toolsToToolsetsExtrasByToolId: ofSelected(state.features),
    })
  })
  /** Not before the tools are known: all links would be lost. */
  const canSave = computed(() => state.name.trim() !== '' && values.value.selectedToolIds.length > 0 && !isDuplicate.value)
  /** Compared as the user sees it: tools that load later change nothing. */
  const seen = computed(() => JSON.stringify(state))
  const kept = ref(seen.value)

  /** The stored toolset; nothing when it was not possible, which the user has been told. */
  async function save(): Promise<ToolsetRow | undefined> {
    // A second call during a save does nothing, so a new toolset is not stored twice.
    if (!canSave.value || isSaving.value)
      return undefined
    isSaving.value = true
    // Taken before the wait: what the user types during the save still counts as a change
    // afterwards.
    const written = seen.value
    try {
      // The folder is given to a new toolset only; an update does not mention it.
      const saved = toolset
        ? (await store.updateToolsetWithShebang(toolset.id, values.value)).map(answer => answer.toolset)
        : await store.saveToolsetWithShebang({ ...values.value, toolset: { ...values.value.toolset, folderId } })
      if (saved.isErr) {
        logError('Failed to save a toolset', saved.error)
        tellError(t('toolbox.toolsets.notSaved', { error: translateDesktopError(saved.error.message) }), 8000)
        return undefined
      }
      kept.value = written
      tellDone(t(toolset ? 'toolbox.toolsets.updated' : 'toolbox.toolsets.saved'))
      return saved.value
    }
    finally {
      isSaving.value = false
    }
  }

  return {
    state,
    tools,
    canSave,
    isDuplicate,
    isSaving,
    isDirty: computed(() => seen.value !== kept.value),
    isNew: !toolset,
    select,
    setParameters,
    setFeatures,
    save,
  }
}

export type ToolsetDraft = ReturnType<typeof useToolsetDraft>
