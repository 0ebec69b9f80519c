/*
 * Lets a user start a tool's server, choose one of its features, enter values and call it. `list`
 * resolves the config, opens a session and turns the server's schemas into features;
 * `chooseFeature` prepares the values, and `call` sends them into that session and converts the
 * answer for display. Both share one `stopper`, so starting either ends what is still running, and
 * an answer counts only while its own controller is the current one. `list` has to succeed before
 * `call` does anything.
 */
import type { ContentBlock, Tool } from '@modelcontextprotocol/sdk/types.js'
import type { ToolRow } from '#ui/data/schema/schema.ts'
import type { ToolParameters } from '#ui/data/tools/tools.ts'
import type { NamedServerConfig } from '../../servers/serverConfig.ts'
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue'
import { toolOutputText } from '#ui/chat/messages/tools/toolCallTexts.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { toToolAnswer } from '../../request/toolAnswer.ts'
import { mapTexts } from '../../servers/mcpCalls.ts'
import { usePelloreStore } from '../../servers/pelloreStore.ts'
import { buildHttpServerConfig, toServerConfig } from '../../servers/serverConfig.ts'

/**
 * The part of a tool's row that the console needs, so a tool that is not stored can be tried too.
 */
export type ConsoleTool = Pick<ToolRow, 'toolId' | 'name' | 'config'>
/** `types`: what its JSON schema allows. */
export interface FeatureProperty { name: string, types: string[], description?: string, values?: string[], isRequired: boolean }
export interface ToolFeature { name: string, description?: string, properties: FeatureProperty[] }
/**
 * `id` tells entries apart, since names may be blank or repeated while the user types. Without
 * `property`, the user has added the entry freely.
 */
export interface CallValue { id: number, name: string, value: string, property?: FeatureProperty }
type ResultEntry = { kind: 'text', text: string } | { kind: 'data', data: unknown } | { kind: 'image' | 'audio', address: string }

interface PropertySchema { type?: string | string[], description?: string, enum?: unknown[], anyOf?: PropertySchema[], oneOf?: PropertySchema[] }
/**
 * Collects nested alternatives as well: `anyOf` with integer and null gives `['integer', 'null']`.
 * Where both lists exist, `anyOf` counts.
 */
const typesOf = ({ type, anyOf, oneOf }: PropertySchema): string[] => [...(type ? [type].flat() : []), ...(anyOf ?? oneOf ?? []).flatMap(typesOf)]

export function toFeature({ name, description, inputSchema }: Pick<Tool, 'name' | 'description' | 'inputSchema'>): ToolFeature {
  const properties = Object.entries(inputSchema?.properties ?? {} as Record<string, unknown>) as [string, PropertySchema | boolean][]
  return {
    name,
    description,
    properties: properties.map(([name, schema]) => {
      // JSON schema also allows `true` or `false` in place of an object. Such a property gets no
      // types and is therefore sent as text.
      const known = typeof schema === 'object' && schema !== null ? schema : {}
      return {
        name,
        types: typesOf(known),
        description: known.description,
        values: known.enum?.map(String),
        isRequired: inputSchema.required?.includes(name) ?? false,
      }
    }),
  }
}

/** What the user types is text, which a server refuses in place of a number or a list. Variables count in what the user typed, not in the choices that a server offers. */
export function toArguments(values: Pick<CallValue, 'name' | 'value' | 'property'>[], fillVariables: (text: string) => string): Record<string, unknown> {
  // A repeated name is not refused: `Object.fromEntries` keeps the last entry.
  return Object.fromEntries(values.flatMap(({ name, value, property }) => {
    // Text wins where several types are allowed, so "1" for string or number stays "1".
    const isText = !property || property.types.length === 0 || property.types.includes('string')
    // Blank means "not given" only for optional values that are not text. An empty text is sent as
    // such, and a required value is never dropped.
    if (!name || (!isText && value.trim() === '' && !property.isRequired))
      return []
    // Text that does not parse goes out as typed, which leaves the refusal to the server.
    const argument = isText ? value : tryParseJson(value) ?? value
    // Variables are filled in after parsing, so a quote or backslash in one cannot break the JSON
    // around it.
    return [[name, property?.values?.includes(value) ? argument : mapTexts(argument, fillVariables)]]
  }))
}

/**
 * Text that holds a JSON object or list becomes data, while a bare number such as "12" stays text.
 * Blocks other than text, image and audio are shown whole as data.
 */
export function toResultEntry(block: ContentBlock): ResultEntry {
  if (block.type === 'text') {
    const text = block.text.trim()
    const data = tryParseJson(text)
    return typeof data === 'object' && data !== null ? { kind: 'data', data } : { kind: 'text', text }
  }
  return block.type === 'image' || block.type === 'audio'
    ? { kind: block.type, address: `data:${block.mimeType};base64,${block.data}` }
    : { kind: 'data', data: block }
}

/** Tries one tool outside of a chat. Its server runs until the console lists anew or goes away. */
export function useToolConsole(tool: () => ConsoleTool, parameters: () => ToolParameters | null | undefined) {
  const store = usePelloreStore()
  const features = shallowRef<ToolFeature[]>()
  /** The server waits for values; those that are entered meanwhile count. */
  const isAskingValues = ref(false)
  // Follows the current parameters, so a key disappears from the list as soon as its value is
  // entered.
  const missingKeys = computed(() => isAskingValues.value ? toServerConfig(tool(), parameters()).missingKeys : [])
  const listError = ref<{ message: string, needsLogin?: boolean }>()
  const featureName = ref<string>()
  const values = ref<CallValue[]>([])
  const callError = ref<string>()
  const results = shallowRef<ResultEntry[]>()
  const running = reactive({ isListing: false, isCalling: false })
  let sessionId: string | undefined
  // What the running session was started with. `call` uses this rather than `tool()`, which may
  // have changed since.
  let listed: { tool: ConsoleTool, serverConfig: NamedServerConfig } | undefined
  let stopper: AbortController | undefined
  let lastId = 0

  const feature = computed(() => features.value?.find(({ name }) => name === featureName.value))
  // Properties that have no entry yet, for offering them to the user. Removing an entry brings its
  // property back.
  const openProperties = computed(() => feature.value?.properties.filter(({ name }) => !values.value.some(value => value.name === name)) ?? [])

  function addValue(property?: FeatureProperty): void {
    // At most one entry without a name can be added at a time.
    if (property || !values.value.some(({ name }) => name === ''))
      values.value = [...values.value, { id: ++lastId, name: property?.name ?? '', value: '', property }]
  }

  // The name has to be set first, because `feature` is computed from it. Earlier values are
  // dropped and each required property gets an empty entry.
  function chooseFeature(name: string | undefined): void {
    featureName.value = name
    values.value = []
    feature.value?.properties.filter(({ isRequired }) => isRequired).forEach(addValue)
  }

  // Clearing `stopper` is what makes a waiting `list` or `call` ignore its answer. The flags are
  // reset here since those return early then. The session itself stays open.
  function stop(): void {
    stopper?.abort()
    stopper = undefined
    Object.assign(running, { isListing: false, isCalling: false })
  }

  // Ends the session and clears all that belongs to it. `stop` comes first, so a start still under
  // way cannot fill the console again.
  function forget(): void {
    stop()
    void store.endMcpSession(sessionId)
    sessionId = undefined
    features.value = undefined
    results.value = undefined
    listError.value = undefined
    callError.value = undefined
    isAskingValues.value = false
    chooseFeature(undefined)
  }
  onScopeDispose(forget)

  /** Starts the server anew. */
  async function list(isIgnoringMissing = false): Promise<void> {
    forget()
    // Keeps the tool that was asked for, as `tool()` may answer another one after the wait.
    const asked = { tool: tool() }
    const { serverConfig, missingKeys: missing } = toServerConfig(asked.tool, parameters())
    isAskingValues.value = missing.length > 0 && !isIgnoringMissing
    if (isAskingValues.value)
      return
    // Serves as the mark of this run as well as its abort signal.
    const own = stopper = new AbortController()
    running.isListing = true
    const answer = await store.listMcpTools([serverConfig], null, own.signal)
    if (stopper !== own) {
      // The user has stopped the start, so a server that came up after all is ended.
      answer.unwrap(late => void store.endMcpSession(late.sessionId), () => {})
      return
    }
    stop()
    // One config was sent, so the first server or the first failure is the whole answer.
    answer.unwrap(({ sessionId: opened, servers: [server], failures: [failure] = [] }) => {
      if (!server || !opened) {
        void store.endMcpSession(opened)
        listError.value = failure ?? { message: t('toolbox.console.noServer') }
        // The login has been opened in the browser.
        if (failure?.needsLogin)
          void store.oauthCheck(buildHttpServerConfig(asked.tool))
        return
      }
      sessionId = opened
      listed = { ...asked, serverConfig }
      features.value = server.tools.map(toFeature)
      chooseFeature(features.value[0]?.name)
    }, ({ message }) => void (listError.value = { message }))
  }

  // Lists again once the login has succeeded. `list` clears `listError`, so this happens only
  // after a start that failed for want of a login.
  watch(() => store.oauthStates[tool().toolId]?.state, (state) => {
    if (state === 'authorized' && listError.value?.needsLogin)
      void list()
  })

  async function call(): Promise<void> {
    if (!feature.value || !sessionId || !listed)
      return
    // A second call replaces one that is still running.
    stop()
    const own = stopper = new AbortController()
    running.isCalling = true
    callError.value = undefined
    const { tool: { toolId, config }, serverConfig } = listed
    const request = {
      toolId,
      functionName: feature.value.name,
      sessionId,
      args: toArguments(values.value, useEnvironmentsStore().substituteEnvVars),
      toolConfig: config,
    }
    // The callback lists within the same session and shares the signal, so `stop` aborts the
    // listing together with the call.
    const answer = await store.useMcpTool(request, own.signal, () => store.listMcpTools([serverConfig], request.sessionId, own.signal))
    if (stopper !== own)
      return
    stop()
    // A tool can answer properly and still report a failure through `isError`. Earlier results
    // stay in place until a call succeeds.
    answer.unwrap((result) => {
      if (result.isError)
        callError.value = toolOutputText(toToolAnswer(result)) || t('toolbox.console.toolFailed')
      else
        results.value = (result.body ?? []).map(toResultEntry)
    }, (error) => {
      logError('A tool call in the console failed', error)
      callError.value = translateDesktopError(error.message)
    })
  }

  return {
    features,
    feature,
    featureName,
    missingKeys,
    listError,
    values,
    openProperties,
    callError,
    results,
    running,
    list,
    call,
    stop,
    chooseFeature,
    addValue,
    removeValue: (id: number) => void (values.value = values.value.filter(value => value.id !== id)),
  }
}

export type ToolConsole = ReturnType<typeof useToolConsole>
