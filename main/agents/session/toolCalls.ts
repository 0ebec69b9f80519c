import type { ACPFileDiff, ACPToolCallInfo } from '#shared/agents/sessionEvents.ts'
import type { FilePlace } from './unifiedDiff.ts'
import { readPatch, unifiedDiff } from './unifiedDiff.ts'

/** Each update sends the whole call to the page, so a long output must not grow further. */
const OUTPUT_LIMIT = 50_000

const STATUSES: Record<string, ACPToolCallInfo['status']> = {
  pending: 'pending',
  executing: 'executing',
  in_progress: 'executing',
  running: 'executing',
  completed: 'completed',
  complete: 'completed',
  success: 'completed',
  failed: 'failed',
  error: 'failed',
}

/** Words that say nothing about a tool. */
const EMPTY_NAMES = ['tool', 'misc', 'unknown', 'other']

type Fields = Record<string, unknown>
const fieldsOf = (value: unknown): Fields => typeof value === 'object' && value !== null ? value as Fields : {}
const textOf = (value: unknown) => typeof value === 'string' && value.trim() ? value : undefined
const firstText = (...values: unknown[]) => values.map(textOf).find(Boolean)
const isFilled = (value: unknown) => value != null && (typeof value !== 'object' || Object.keys(value).length > 0)

function displayName(name: unknown): string | undefined {
  // Leaves out the tool server's name, which the title still has.
  const text = textOf(name)?.trim().replace(/^mcp__.+?__/, '').replace(/[_-]+/g, ' ')
  return text && !EMPTY_NAMES.includes(text.toLowerCase()) ? text : undefined
}

/** Some agents begin a call's id with the tool's name. */
const nameFromId = (id: string) => displayName(id.split(/[/-]|__/)[0])

const firstName = (...names: unknown[]) => names.map(displayName).find(Boolean)

function pathOf({ locations }: Fields): { path: string } | undefined {
  const path = textOf(fieldsOf(Array.isArray(locations) ? locations[0] : undefined).path)
  return path ? { path } : undefined
}

/** Some agents show more lines around a change before it is made than after. */
function fullerDiffs(diffs: ACPFileDiff[] | undefined, last: ACPFileDiff[] | undefined): ACPFileDiff[] | undefined {
  const changesOf = (list: ACPFileDiff[]) => list.flatMap(({ path, diff }) => [path, ...diff.split('\n').filter(line => /^[+-]/.test(line))]).join('\n')
  const linesOf = (list: ACPFileDiff[]) => list.map(({ diff }) => diff).join('').length
  return diffs && last && linesOf(last) > linesOf(diffs) && changesOf(last) === changesOf(diffs) ? last : diffs ?? last
}

/** Claude sends only the lines around each change, and beside them where these stand in the file. */
function placesOf({ _meta }: Fields): FilePlace[] {
  const { structuredPatch } = fieldsOf(fieldsOf(fieldsOf(_meta).claudeCode).toolResponse)
  return (Array.isArray(structuredPatch) ? structuredPatch : [])
    .map(fieldsOf)
    .filter((place): place is Fields & FilePlace => Number.isInteger(place.oldStart) && Number.isInteger(place.newStart))
}

function diffsOf(update: Fields): ACPFileDiff[] | undefined {
  const parts = (Array.isArray(update.content) ? update.content : [])
    .map(fieldsOf)
    .filter(({ type, path }) => type === 'diff' && textOf(path))
  // OpenCode ends an edit with the replaced words alone, and beside them the whole change.
  const patch = textOf(fieldsOf(fieldsOf(update.rawOutput).metadata).diff)
  const whole = patch && parts.length === 1 && readPatch(parts[0]!.path as string, patch)
  if (whole)
    return [whole]
  const places = placesOf(update)
  const diffs = parts.map(({ path, oldText, newText }, index) =>
    unifiedDiff(path as string, String(oldText ?? ''), String(newText ?? ''), places.length === parts.length ? places[index] : undefined))
  return diffs.length > 0 ? diffs : undefined
}

function contentText(content: unknown): string | undefined {
  const texts = (Array.isArray(content) ? content : []).map(item => textOf(fieldsOf(fieldsOf(item).content).text)).filter(Boolean)
  // Texts are written for a reader of Markdown, and a fence around the whole is no output.
  return textOf(texts.join('\n').replace(/^```\w*\n([\s\S]*?)\n?```$/, '$1'))
}

function outputOf(update: Fields): string | undefined {
  const { rawOutput } = update
  const raw = fieldsOf(rawOutput)
  return firstText(
    rawOutput,
    raw.aggregated_output,
    raw.formatted_output,
    raw.stdout,
    raw.stderr,
    raw.text,
    contentText(update.content),
    raw.output,
    raw.error,
    update.output,
    update.result,
  )
}

/** The end of a long output, below a sign that its beginning is missing. A mere slice would keep all of it in memory. */
const endOf = (output: string | undefined) => output && output.length > OUTPUT_LIMIT ? `…\n${Buffer.from(output.slice(-OUTPUT_LIMIT)).toString()}` : output

const hasEnded = (call: ACPToolCallInfo | undefined) => call?.status === 'completed' || call?.status === 'failed'

/** Tools by which Claude lets itself be woken later. */
const WAKING_TOOLS: readonly unknown[] = ['Monitor', 'CronCreate', 'ScheduleWakeup']

function leavesSomething({ toolName, toolResponse }: Fields): boolean {
  return toolResponse !== undefined && (WAKING_TOOLS.includes(toolName) || fieldsOf(toolResponse).backgroundTaskId !== undefined)
}

interface KeptCall extends ACPToolCallInfo {
  /** What the agent wants the tool to be called. */
  ownName?: string
  /** The name by which the agent's model calls the tool. */
  functionName?: string
}

/**
 * The calls of a session. Agents tell only what is new, and each in a way of its own; what an update
 * lacks is unchanged.
 */
export function createToolCalls() {
  const calls = new Map<string, KeptCall>()
  /** The calls of earlier turns. */
  const earlierIds = new Set<string>()

  /** Some model servers give the call of each step the same id, and agents pass that on. Maps the agent's id to that of the call which it means now. */
  const renamed = new Map<string, string>()

  function idOf({ sessionUpdate, ...update }: Fields): string {
    const given = firstText(update.toolCallId, update.id) ?? ''
    const id = renamed.get(given) ?? given
    if (sessionUpdate !== 'tool_call' || !hasEnded(calls.get(id)))
      return id
    renamed.set(given, `${given}-${calls.size}`)
    return renamed.get(given)!
  }

  function update(update: Fields): ACPToolCallInfo {
    const toolId = idOf(update)
    const last: Partial<KeptCall> = calls.get(toolId) ?? {}
    const status = STATUSES[String(update.status)] ?? last.status ?? 'pending'
    const title = firstText(update.title) ?? last.title
    const kind = firstText(update.kind) ?? last.kind
    const meta = fieldsOf(update._meta)
    const ownName = firstName(fieldsOf(meta.claudeCode).toolName, update.toolName) ?? last.ownName
    const functionName = firstName(meta.toolName, update.name) ?? last.functionName
    const toolArgs = [update.rawInput, update.toolInput, update.input, update.args, update.arguments, update.params].find(isFilled)
    const piece = fieldsOf(meta.terminal_output_delta).data
    // Before a call runs, its text only describes it.
    const output = status === 'pending' ? undefined : piece ? (last.output ?? '') + piece : outputOf(update)
    const allArgs = toolArgs ?? last.toolArgs
    const call: KeptCall = {
      toolId,
      toolName: ownName ?? firstName(kind, functionName, title) ?? nameFromId(toolId) ?? 'Tool',
      ownName,
      functionName,
      title,
      kind,
      toolArgs: allArgs ?? pathOf(update),
      status,
      diffs: fullerDiffs(diffsOf(update), last.diffs),
      output: endOf(output) ?? last.output,
      error: update.error ?? last.error,
      mayGoOn: leavesSomething(fieldsOf(meta.claudeCode)) || last.mayGoOn,
      // Qwen tells it with the arguments.
      isLeftRunning: (status === 'completed' && fieldsOf(allArgs).is_background === true) || undefined,
    }
    if (toolId)
      calls.set(toolId, call)
    return toInfo(call)
  }

  return {
    update,
    isPending: (toolId: string) => calls.get(toolId)?.status === 'pending',
    isOfEarlierTurn: (update: Fields) => !calls.has(idOf(update)) && earlierIds.has(idOf(update)),
    /** Ends the calls that are open at the end of a turn: the agent tells nothing more of them. What still runs after a turn that ended well was meant to, such as a server. */
    endOpenCalls(isTurnDone = false): ACPToolCallInfo[] {
      const open = [...calls.values()].filter(call => !hasEnded(call))
      return open.map(({ toolId, status }) => isTurnDone && status === 'executing'
        ? { ...update({ toolCallId: toolId, status: 'completed' }), isLeftRunning: true }
        : update({ toolCallId: toolId, status: 'failed' }))
    },
    clear() {
      calls.forEach((_, id) => earlierIds.add(id))
      calls.clear()
      renamed.clear()
    },
  }
}

export type ToolCalls = ReturnType<typeof createToolCalls>

function toInfo({ ownName, functionName, ...info }: KeptCall): ACPToolCallInfo {
  return Object.fromEntries(Object.entries(info).filter(([, value]) => value !== undefined)) as unknown as ACPToolCallInfo
}
