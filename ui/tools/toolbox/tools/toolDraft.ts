import type { ToolRow } from '#ui/data/schema/schema.ts'
import { watchDebounced } from '@vueuse/core'
import { computed, reactive, ref, watch } from 'vue'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { makeUniqueName } from '#ui/data/tools/uniqueName.ts'
import { toCatalogueIcon } from '#ui/kit/icons/iconCatalogue.ts'
import { useToolsStore } from '../../library/toolsStore.ts'
import { handleAutoCreateToolsetsForImportedTools } from '../transfer/autoCreateToolsets.ts'
import { extractAllTools, isUsableConfig, normalizeConfig } from '../transfer/importShapes.ts'
import { useHttpMcpServerForm } from './httpMcpServerForm.ts'
import { useToolOAuthState } from './toolOAuthState.ts'

const TOOL_ICON = 'tabler:tool'
const toIdentifier = (name: string) => name.trim().toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '-').replace(/^-+|-+$/g, '')
const pretty = (value: unknown) => JSON.stringify(value, null, 2)

/** A tool while it is written: its server as fields ("simple") or as JSON ("advanced"). */
export function useToolDraft({ tool, folderId }: { tool?: ToolRow, folderId: string }) {
  const store = useToolsStore()
  const http = useHttpMcpServerForm()
  void store.loadTools()

  /** A built-in tool keeps the icon by which users know it. */
  const isBuiltIn = tool?.extras?.type === 'ootb'
  const isHttp = tool !== undefined && http.parseConfig(tool.config)
  // New tools begin without a login: most servers want none, and the others ask for it.
  if (!tool)
    http.reset()
  const state = reactive({
    name: tool?.name ?? '',
    toolId: tool?.toolId ?? '',
    notes: tool?.notes ?? '',
    icon: toCatalogueIcon(tool?.colorIcon?.name ?? TOOL_ICON),
    mode: (tool && !isHttp ? 'advanced' : 'simple') as 'simple' | 'advanced',
    configText: tool && !isHttp ? pretty(tool.config) : '',
    autoCreateToolset: !tool,
  })
  const isSaving = ref(false)
  /** Servers in the pasted text beside the first, which alone is taken. */
  const ignoredServers = ref(0)

  const normalized = computed(() => normalizeConfig(state.configText))
  const config = computed(() => state.mode === 'simple' ? http.buildConfig.value : normalized.value?.config)
  const isConfigValid = computed(() => state.mode === 'simple' ? http.isValid.value : config.value !== undefined && isUsableConfig(config.value))
  const isDuplicate = computed(() => store.tools.some(({ id, toolId }) => id !== tool?.id && toolId === state.toolId.trim()))
  const canSave = computed(() => state.toolId.trim() !== '' && isConfigValid.value && !isDuplicate.value)

  watch(() => state.name, (name) => {
    if (!tool && toIdentifier(name))
      state.toolId = makeUniqueName(toIdentifier(name), store.tools.map(({ toolId }) => toolId), '-')
  })
  /** What the fields said when they were shown: unchanged, they do not replace the JSON. */
  let shownFields = ''
  watch(() => state.mode, (mode) => {
    if (mode === 'advanced') {
      if (http.isValid.value && http.configJson.value !== shownFields)
        state.configText = http.configJson.value
      return
    }
    if (state.configText.trim() && !http.parseConfig(normalized.value?.config) && tryParseJson(state.configText) === null)
      http.reset()
    shownFields = http.configJson.value
  })
  // JSON that is pasted into the address belongs into the "advanced" form.
  watch(() => http.state.url, (url) => {
    if (!url.trim().startsWith('{') || !normalizeConfig(url))
      return
    http.state.url = ''
    state.configText = url
    state.mode = 'advanced'
  })
  watchDebounced(() => state.configText, (text) => {
    const found = normalized.value
    if (state.mode !== 'advanced' || !found?.extractedToolId || !isUsableConfig(found.config))
      return
    ignoredServers.value = extractAllTools(tryParseJson(text)).length - 1
    if (!tool && !state.toolId)
      state.toolId = found.extractedToolId
    state.configText = pretty(found.config)
  }, { debounce: 500 })

  /** The tool as the form has it, even unsaved, so that its server can be tried first. */
  const preview = computed(() => ({
    toolId: state.toolId.trim() || 'temp-tool',
    name: state.name.trim() || state.toolId.trim(),
    config: config.value ?? { command: '', args: [] },
  }))

  const { oauthStates, checkAndRefreshAuthState } = useToolOAuthState()
  const loginAddress = ref<string>()
  if (tool)
    void checkAndRefreshAuthState(preview.value)
  watch(() => oauthStates[preview.value.toolId], known => known && known.state !== 'unauthorized' && (loginAddress.value = known.url), { immediate: true })
  /** Some servers ask for a login of which the form says nothing. Stays after a logout: the user may want to log in with another account. */
  const hasLogin = computed(() => loginAddress.value !== undefined && loginAddress.value === preview.value.config.url)

  const values = computed(() => ({
    toolId: state.toolId.trim(),
    name: state.name.trim() || state.toolId.trim(),
    notes: state.notes.trim(),
    colorIcon: isBuiltIn ? tool.colorIcon : { name: state.icon?.icon ?? TOOL_ICON },
    config: config.value,
  }))
  const kept = ref(pretty(values.value))
  const isDirty = computed(() => pretty(values.value) !== kept.value)

  async function write(): Promise<ToolRow | undefined> {
    const { config, ...rest } = values.value
    const input = { ...rest, config: config! }
    const written = pretty(values.value)
    const saved = tool ? await store.updateTool(tool.id, input) : (await store.saveCustomTool([{ ...input, folderId }])).map(([row]) => row!)
    if (saved.isErr) {
      logError('Failed to save a tool', saved.error)
      tellError(t(tool ? 'toolbox.tools.notUpdated' : 'toolbox.tools.notAdded', { error: translateDesktopError(saved.error.message) }))
      return undefined
    }
    kept.value = written
    const hasToolset = !tool && state.autoCreateToolset && await handleAutoCreateToolsetsForImportedTools([saved.value]) > 0
    tellDone(t(`toolbox.tools.${tool ? 'updated' : hasToolset ? 'addedWithToolset' : 'added'}`))
    return saved.value
  }

  /** The stored tool; nothing when it was not possible, which the user has been told. */
  async function save(): Promise<ToolRow | undefined> {
    if (!canSave.value || isSaving.value)
      return undefined
    isSaving.value = true
    try {
      return await write()
    }
    finally {
      isSaving.value = false
    }
  }

  return { state, http, preview, canSave, isDirty, isSaving, isDuplicate, isConfigValid, ignoredServers, isBuiltIn, hasLogin, isNew: !tool, save }
}

export type ToolDraft = ReturnType<typeof useToolDraft>
