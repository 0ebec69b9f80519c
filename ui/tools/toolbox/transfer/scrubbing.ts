import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { ToolConfigRow } from '#ui/data/schema/schema.ts'
import { copyRecord } from '#ui/core/json.ts'
import { parseToolArgPlaceholder } from '../../servers/serverConfig.ts'

/** What custom arguments become when an export leaves them out. */
export const SCRUBBED = '[SCRUBBED]'

/** Which values of an item are left out of an export. Their names are exported. */
export interface ScrubEntry {
  key: string
  name: string
  /** A toolset names this tool, which exists no more. */
  isMissing?: boolean
  choices: ScrubChoice[]
  customArgs?: { preview: string, isScrubbed: boolean }
}
type ScrubKind = 'env' | 'args' | 'headers' | 'auth' | 'url' | 'body'
interface ScrubChoice { kind: ScrubKind, names: string[], chosen: string[] }

const ENVIRONMENT = [
  'api_key',
  'api_secret',
  'token',
  'password',
  'secret',
  'key',
  'credential',
  'private',
  'auth',
  'session',
  'bearer',
  'oauth',
  'client_id',
  'client_secret',
  'database_url',
  'connection_string',
  'mysql_pass',
]
const ARGUMENTS = ['password', 'token', 'secret', 'key', 'credential', 'authorization']
const HEADERS = [
  'authorization',
  'api-key',
  'x-api-key',
  'x-api-token',
  'bearer',
  'token',
  'secret',
  'password',
  'cookie',
  'session',
  'x-auth-token',
  'x-access-token',
  'private-key',
  'client-secret',
  'api-secret',
]
const PREVIEW_LENGTH = 50
const sensitive: Record<ScrubKind, string[]> = {
  env: ENVIRONMENT,
  args: ARGUMENTS,
  headers: HEADERS,
  auth: ['token', 'secret'],
  url: ARGUMENTS,
  body: ARGUMENTS,
}
const soundsSecret = (text: string, fragments: string[]) => fragments.some(fragment => text.toLowerCase().includes(fragment))
/** A value that looks secret under any name: an address with a login, or letters and digits that nobody would make up. */
const LOOKS_SECRET = /:\/\/[^/\s]*@|(?=[a-z]*\d)(?=\d*[a-z])[a-z\d]{16}/i

type Texts = Record<string, string>
/** What of an item may hold keys. */
export type Secrets = Partial<Pick<ToolConfigRow, 'env' | 'customArgs'>> & {
  args?: Texts | string[] | null
  headers?: Texts | null
  auth?: McpServerConfig['auth']
  url?: string
  body?: string | null
}
/** Whether a value is left out. */
type Decide = (kind: ScrubKind, name: string, value: string) => boolean

const AUTH_SECRETS = ['token', 'clientSecret']
const isPlaceholder = (value: string) => parseToolArgPlaceholder(value) !== undefined

/** `--api-key=…`, `API_KEY=…`, `Authorization: …`: the name with its sign, and the value. */
const NAMED_ARGUMENT = /^([\w.-]+(?:=|:(?!\/\/)\s*))(\S.*)$/s

/** Leaves out only arguments that could be keys: most say what the program is and does. */
function scrubArguments(args: string[], decide: Decide): string[] {
  return args.map((argument, index) => {
    const [, start = '', value = argument] = NAMED_ARGUMENT.exec(argument) ?? []
    const option = args[index - 1]?.startsWith('--') ? args[index - 1] : undefined
    const name = start.replace(/[=:]\s*$/, '') || option
    const isOffered = !value.startsWith('-') && !isPlaceholder(value) && ((name && soundsSecret(name, ARGUMENTS)) || LOOKS_SECRET.test(value))
    return isOffered && decide('args', name ?? argument, value) ? start : argument
  })
}

/** The text stays whole around the values: it may hold placeholders, and then it is no address yet. */
function scrubAddress(address: string, decide: Decide): string {
  return address
    .replace(/(?<=:\/\/)[^/\s?#@]+(?=@)/, login => decide('url', 'username:password', login) ? '' : login)
    .replace(/(?<=:\/\/[^?#]*\/)[^/?#]+/g, segment => LOOKS_SECRET.test(segment) && decide('url', segment, segment) ? '' : segment)
    .replace(
      /([?&]([^=&#]+)=)([^&#]+)/g,
      (whole, start: string, name: string, value: string) => !isPlaceholder(value) && decide('url', name, value) ? start : whole,
    )
}

function scrubBody(body: string, decide: Decide) {
  return body.replace(
    /("([^"]+)"\s*:\s*")([^"]+)(?=")/g,
    (whole, start: string, name: string, value: string) => !isPlaceholder(value) && decide('body', name, value) ? start : whole,
  )
}

/** A copy without the values that shall be left out. Their names stay. */
function withoutValues<T extends Secrets>(source: T, decide: Decide): T {
  const copy = copyRecord(source)
  for (const kind of ['env', 'args', 'headers', 'auth'] as const) {
    const values = copy[kind] as Texts | string[] | null | undefined
    if (Array.isArray(values)) {
      copy.args = scrubArguments(values, decide)
      continue
    }
    for (const [name, value] of Object.entries(values ?? {})) {
      if ((kind !== 'auth' || (value && AUTH_SECRETS.includes(name))) && decide(kind, name, String(value)))
        values![name] = ''
    }
  }
  if (copy.url)
    copy.url = scrubAddress(copy.url, decide)
  if (copy.body)
    copy.body = scrubBody(copy.body, decide)
  return copy
}

/** The values of one item that can be left out. Those that look like keys are chosen. */
export function entryOf(key: string, name: string, sources: Secrets[]): ScrubEntry {
  const found = new Map<ScrubKind, Map<string, boolean>>()
  const note: Decide = (kind, name, value) => {
    const names = found.get(kind) ?? new Map<string, boolean>()
    found.set(kind, names.set(name, names.get(name) || soundsSecret(name, sensitive[kind]) || LOOKS_SECRET.test(value)))
    return false
  }
  sources.forEach(source => withoutValues(source, note))
  const isSecret = (text: string) => soundsSecret(text, ARGUMENTS) || LOOKS_SECRET.test(text)
  const texts = sources.flatMap(({ customArgs }) => customArgs || [])
  // The user decides once for the custom arguments of all sources.
  const customArgs = texts.find(isSecret) ?? texts[0]
  return {
    key,
    name,
    choices: [...found].map(([kind, names]) => ({ kind, names: [...names.keys()], chosen: [...names.keys()].filter(name => names.get(name)) })),
    ...(customArgs
      && {
        customArgs: {
          preview: customArgs.length > PREVIEW_LENGTH ? `${customArgs.slice(0, PREVIEW_LENGTH)}...` : customArgs,
          isScrubbed: isSecret(customArgs),
        },
      }),
  }
}

export function scrub<T extends Secrets>(values: T, entry: ScrubEntry | undefined): T {
  const copy = withoutValues(values, (kind, name) => entry?.choices.some(choice => choice.kind === kind && choice.chosen.includes(name)) ?? false)
  if (entry?.customArgs?.isScrubbed && copy.customArgs)
    copy.customArgs = SCRUBBED
  return copy
}

export const hasSecrets = (entries: readonly ScrubEntry[]): boolean => entries.some(({ choices, customArgs }) => choices.length > 0 || customArgs !== undefined)
