export interface SkillFrontmatter {
  name: string
  description: string
  license?: string
  compatibility?: string
  metadata?: Record<string, string>
  allowedTools?: string
}

type Value = string | Map<string, string>

const BLOCK_VALUE = /^[|>](\d*)[+-]?$/

const ESCAPED = /\\(?:([ntr])|(x[\da-fA-F]{2}|u[\da-fA-F]{4}|U000[\da-fA-F]{5})|(.))/gs

function readEscaped(_: string, control: string | undefined, code: string | undefined, sign: string): string {
  if (control)
    return { n: '\n', t: '\t', r: '' }[control]!
  return code ? String.fromCodePoint(Number.parseInt(code.slice(1), 16)) : sign
}

function unquote(text: string): string {
  if (/^".*"$/s.test(text))
    return text.slice(1, -1).replace(ESCAPED, readEscaped)
  if (/^'.*'$/s.test(text))
    return text.slice(1, -1).replaceAll('\'\'', '\'')
  return text
}

/** A text in double quotes whose line a program has cut with a backslash, perhaps in the middle of a word. */
const CUT = /^ ?"(?:.*[^\\])?(?:\\\\)*\\$/

/** Takes a text, which may go on in indented lines, and may begin there. Empty lines may stand between them. */
function takeText(start: string, lines: string[]): string {
  let text = start
  while (/^\s+\S/.test(lines.find(line => line.trim()) ?? '')) {
    const line = lines.shift()!.trim()
    if (line)
      text = (CUT.test(text) ? text.slice(0, -1) : `${text} `) + line
  }
  return unquote(text.trim()).trim()
}

function readPair(line: string): [key: string, value: string] | undefined {
  const colon = line.indexOf(':')
  return colon > 0 ? [line.slice(0, colon).trim(), line.slice(colon + 1).trim()] : undefined
}

/** Takes the lines of a "|" or ">" value off the front of `lines`. Line breaks are kept in both kinds. */
function takeBlockValue(lines: string[], fixedIndentation: number): string {
  const taken: string[] = []
  let indentation = fixedIndentation
  while (lines.length) {
    const line = lines[0]!
    const isBlank = !line.trim()
    const indented = line.length - line.replace(/^ +/, '').length
    if (!isBlank) {
      indentation ||= indented
      if (!indentation || indented < indentation)
        break
    }
    taken.push(isBlank ? '' : line.slice(indentation))
    lines.shift()
  }
  while (taken.at(-1) === '')
    taken.pop()
  return taken.join('\n')
}

/** Takes the indented "key: value" lines of a nested record off the front of `lines`. */
function takeRecord(lines: string[]): Map<string, string> {
  const record = new Map<string, string>()
  while (lines.length && (!lines[0]!.trim() || /^\s{2}/.test(lines[0]!))) {
    const pair = readPair(lines.shift()!.trim())
    if (pair)
      record.set(pair[0], unquote(pair[1]))
  }
  return record
}

interface Entry { key?: string, value?: Value, lines: string[] }

/** The entries of a head, with the lines that each of them takes. A line that says nothing is an entry of its own. */
function readEntries(head: string): Entry[] {
  const all = head.split(/\r?\n/)
  const lines = [...all]
  const entries: Entry[] = []
  while (lines.length) {
    const start = all.length - lines.length
    const pair = readPair(lines.shift()!)
    let value: Value | undefined
    if (pair) {
      const block = BLOCK_VALUE.exec(pair[1])
      value = block ? takeBlockValue(lines, Number(block[1])) : pair[1] || pair[0] === 'description' ? takeText(pair[1], lines) : takeRecord(lines)
    }
    entries.push({ key: pair?.[0], value, lines: all.slice(start, all.length - lines.length) })
  }
  return entries
}

/** The head, and the rest from the line that ends it; nothing for a file without a head. */
function splitSkillFile(file: string): { head: string, rest: string } | undefined {
  const [, head, rest] = /^\uFEFF?---[^\S\n]*\n([\s\S]*?)\r?\n(---[\s\S]*)/.exec(file) ?? []
  return head ? { head, rest: rest! } : undefined
}

export const readSkillInstructions = (file: string): string => (splitSkillFile(file)?.rest.replace(/.*/, '') ?? file).trim()

/** The head of a "SKILL.md": the small part of YAML that skill files use. Null when it is no valid skill. */
export function parseSkillFrontmatter(file: string): SkillFrontmatter | null {
  const head = splitSkillFile(file)?.head
  if (!head)
    return null

  const values = new Map(readEntries(head).flatMap(({ key, value }) => key === undefined ? [] : [[key, value!]]))
  const textOf = (key: string) => {
    const value = values.get(key)
    return typeof value === 'string' && value ? value : undefined
  }
  const name = textOf('name')
  const description = textOf('description')
  if (!name || !description)
    return null

  const metadata = values.get('metadata')
  const optional = {
    license: textOf('license'),
    compatibility: textOf('compatibility'),
    metadata: metadata instanceof Map && metadata.size ? Object.fromEntries(metadata) : undefined,
    allowedTools: textOf('allowed-tools'),
  }
  return { name, description, ...Object.fromEntries(Object.entries(optional).filter(([, value]) => value !== undefined)) }
}

const PLAIN_TEXT = /^(?!(?:true|false|null|yes|no|on|off)$)\p{L}(?:(?!: | #)[^\n\r])*(?<![:"'\s])$/iu

/** One entry, in a form that other readers of YAML understand in the same way. */
export function writeEntry(key: string, value: string): string {
  const text = value.trim()
  if (PLAIN_TEXT.test(text))
    return `${key}: ${text}`
  if (!/["\\\n\r]/.test(text))
    return `${key}: "${text}"`
  return [`${key}: |-`, ...text.split(/\r?\n/).map(line => line.trim() && `  ${line}`)].join('\n')
}

export interface SkillText {
  name: string
  description: string
  instructions: string
}

export function buildSkillMdContent({ name, description, instructions }: SkillText): string {
  return `---\n${writeEntry('name', name)}\n${writeEntry('description', description)}\n---\n\n${instructions.trim()}\n`
}

/** Replaces one entry of the head; all others stay as they are, even those that are unknown here. */
function replaceEntry(file: string, key: string, value: string): string {
  const { head, rest } = splitSkillFile(file)!
  const lines = readEntries(head).flatMap(entry => entry.key === key ? [writeEntry(key, value)] : entry.lines)
  return `---\n${lines.join('\n')}\n${rest}`
}

export const renameSkill = (file: string, name: string): string => replaceEntry(file, 'name', name)

/** Writes description and instructions anew; the name is only used where the file is no valid skill yet. */
export function changeSkillMdContent(file: string, { name, description, instructions }: SkillText): string {
  if (!parseSkillFrontmatter(file))
    return buildSkillMdContent({ name, description, instructions })
  const { head } = splitSkillFile(file)!
  return replaceEntry(`---\n${head}\n---\n\n${instructions.trim()}\n`, 'description', description)
}
