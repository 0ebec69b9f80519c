/*
 * Turns a tool call into a short label, an icon and a line about what the agent is doing. All
 * three first reduce the call to a sort such as "read" or "execute", since agents name their tools
 * differently. Commands are then judged by the program they run, edits by the files they touch.
 * The label's tense follows the status: a prefix of translation keys is chosen once and handed
 * down to the helpers.
 */
import type { ACPToolCallInfo } from '#shared/agents/sessionEvents.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { commandOf, gitLabelOf, pathOf, programOf } from './toolCommand.ts'

/**
 * These also give a command the search icon; the other helpers only change its verb to "used".
 */
const SEARCHERS = new Set(['rg', 'grep', 'find', 'fd'])
/** Programs that only look at something. */
const HELPERS = new Set([...SEARCHERS, ...'ls tree cat head tail less wc sed awk jq diff stat file which pwd echo'.split(' ')])
const ICONS: Record<string, string> = {
  read: 'tabler:file-text',
  edit: 'tabler:pencil',
  delete: 'tabler:trash',
  move: 'tabler:file-arrow-right',
  search: 'tabler:search',
  execute: 'tabler:terminal-2',
  fetch: 'tabler:world',
  think: 'tabler:bulb',
}
const CREATED = ['create', 'add', 'new']
const DELETED = ['delete', 'remove']

type Call = Pick<ACPToolCallInfo, 'toolName' | 'toolArgs' | 'kind' | 'title' | 'diffs'> & Partial<Pick<ACPToolCallInfo, 'status'>>

/**
 * Splits at both slashes, so Windows paths work too. Empty parts are passed over: "/a/b/" gives
 * "b", and "/" stays as it is.
 */
const fileName = (path: string) => path.split(/[\\/]/).findLast(Boolean) ?? path

/** What sort of thing a tool does. Each agent calls its tools by other names. */
export function sortOf({ toolName, kind }: Pick<Call, 'toolName' | 'kind'>): string {
  // A tool name that is itself a sort wins over the kind. "Bash" with the kind "execute" becomes
  // "execute"; "web_fetch" without a kind stays as it is.
  const name = toolName.trim().toLowerCase()
  return name in ICONS ? name : kind?.toLowerCase() ?? name
}

/** A call that waits for permission or still runs has done nothing yet. */
const isOpen = ({ status }: Pick<Call, 'status'>) => status === 'pending' || status === 'executing'

function editLabel({ toolArgs, diffs }: Call, texts: string): string {
  const { changes } = (toolArgs ?? {}) as { changes?: unknown }
  // Maps each path to its type of change in lower case. A change without a type gets an empty one,
  // which later counts as an edit.
  const types = new Map(typeof changes === 'object' && changes !== null && !Array.isArray(changes)
    ? Object.entries(changes).map(([path, change]) => [path, String((change as { type?: unknown } | null)?.type ?? '').toLowerCase()])
    : [])
  const all = [...types.values()]
  // The length is checked because every() is true for an empty list: an edit known only by its
  // diffs would otherwise read as created.
  const verb = all.length > 0 && all.every(type => CREATED.includes(type))
    ? 'created'
    : all.length > 0 && all.every(type => DELETED.includes(type))
      ? 'deleted'
      : 'edited'
  // The listed changes come first, then the diffs, then the path argument. The set counts a file
  // once even if it was edited in several places.
  const paths = new Set(types.size > 0 ? types.keys() : diffs?.map(({ path }) => path) ?? [pathOf(toolArgs) ?? ''].filter(Boolean))
  if (paths.size === 0)
    return t(`${texts}.editedFile`)
  return paths.size === 1 ? t(`${texts}.${verb}`, { file: fileName([...paths][0]!) }) : t(`${texts}.${verb}Files`, { count: paths.size })
}

function commandLabel(command: string, texts: string): string {
  const program = programOf(command)
  if (!program)
    return t(`${texts}.executedCommand`)
  // The verb depends on the program, not on this label: "git diff" is executed, although "diff"
  // alone is a helper.
  const git = program === 'git' ? gitLabelOf(command) : undefined
  return t(`${texts}.${HELPERS.has(program) ? 'used' : 'executed'}`, { program: git ?? program })
}

/** "web_fetch" reads as "Web Fetch". */
const readableToolName = (name: string): string => name.trim().replace(/[_-]+/g, ' ').replace(/(?<=^|\s)\p{L}/gu, letter => letter.toUpperCase())

/** What a call did or is to do, in a few words. */
export function summarizeToolCall(call: Call): string {
  // What failed has not happened either.
  const texts = isOpen(call) || call.status === 'failed' ? 'agentMode.openTool' : 'agentMode.tool'
  const sort = sortOf(call)
  // Without arguments the title is all that an agent tells of a command.
  const command = commandOf(call.toolArgs) ?? (sort === 'execute' ? call.title?.trim() : undefined)
  const path = pathOf(call.toolArgs)
  if (sort === 'read')
    return path ? t(`${texts}.read`, { file: fileName(path) }) : t(`${texts}.readFile`)
  if (sort === 'edit')
    return editLabel(call, texts)
  // A search run as a command is named by its program, like any other command.
  if (sort === 'search' || sort === 'execute')
    return command ? commandLabel(command, texts) : t(`${texts}.${sort === 'search' ? 'searched' : 'executedCommand'}`)
  const name = readableToolName(call.toolName)
  // A name that already ends in "tool" takes the text that does not add the word again: "Memory
  // Tool", but "Web Fetch Tool".
  return !name ? t(`${texts}.usedTool`) : t(`${texts}.${/tool$/i.test(name) ? 'used' : 'usedNamed'}`, { program: name })
}

export function toolCallIcon(call: Call): string {
  // Only the arguments are read here, so a command known just by its title gets the icon of its
  // sort.
  const command = commandOf(call.toolArgs)
  return ICONS[command && SEARCHERS.has(programOf(command)) ? 'search' : sortOf(call)] ?? 'tabler:tool'
}

/** What the agent does while a call runs. */
export function describeRunningCall(call: ACPToolCallInfo | undefined): string {
  // A finished call, or one without a status, counts as thinking again.
  if (!call || !isOpen(call))
    return t('agentMode.turn.thinking')
  const sort = sortOf(call)
  return ['read', 'edit', 'search', 'execute'].includes(sort)
    ? t(`agentMode.turn.${sort}`)
    : t('agentMode.turn.using', { tool: readableToolName(call.toolName) || t('agentMode.turn.aTool') })
}
