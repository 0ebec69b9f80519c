import type { ToolRow } from '#ui/data/schema/schema.ts'
import type { ToolParameters } from '#ui/data/tools/tools.ts'
import { computed, shallowRef } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { useToolsStore } from '../../library/toolsStore.ts'
import { useToolConsole } from '../console/toolConsole.ts'
import { useToolDraft } from './toolDraft.ts'

/** A tool and its default parameters while they are written, with a console that also runs what is not saved yet. */
export function useToolEditor({ tool, folderId }: { tool?: ToolRow, folderId: string }) {
  const store = useToolsStore()
  const draft = useToolDraft({ tool, folderId })

  const stored = shallowRef<ToolParameters | null>()
  const written = shallowRef<ToolParameters>()
  if (tool)
    void store.fetchToolConfig({ toolId: tool.id }).then(found => (stored.value = found.unwrap(row => row ?? null, () => null)))
  const parameters = computed(() => written.value ?? stored.value)

  async function saveParameters(): Promise<boolean> {
    const values = written.value
    if (!tool || !values)
      return true
    const saved = await store.setDefaultToolConfig(tool.id, { provider: tool.provider, ...values })
    return saved.unwrap(() => {
      stored.value = values
      if (written.value === values)
        written.value = undefined
      if (!draft.isDirty.value)
        tellDone(t('toolbox.params.saved', { toolName: tool.name }))
      return true
    }, () => {
      tellError(t('toolbox.params.notSaved'))
      return false
    })
  }

  return {
    draft,
    parameters,
    /** Parameters that are typed before the stored ones are there could hide them. */
    hasParameters: computed(() => stored.value !== undefined),
    setParameters: (values: ToolParameters) => void (written.value = values),
    session: useToolConsole(() => draft.preview.value, () => parameters.value),
    isDirty: computed(() => draft.isDirty.value || written.value !== undefined),
    /** The stored tool; nothing when not all of it could be saved, which the user has been told. */
    async save(): Promise<ToolRow | undefined> {
      // The form reads `${input:key}` of an older import as a placeholder: a value for it counts only once the tool is stored so.
      const isReadAnew = written.value !== undefined && JSON.stringify(draft.preview.value.config) !== JSON.stringify(tool?.config)
      if (!await saveParameters())
        return undefined
      return draft.isDirty.value || isReadAnew || !tool ? await draft.save() : tool
    },
  }
}

export type ToolEditor = ReturnType<typeof useToolEditor>
export type ToolTab = 'tool' | 'parameters'
