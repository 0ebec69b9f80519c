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
const unquote = (text: string) => text.replace(/^["']/, '').replace(/["']$/, '')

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

/** The head of a "SKILL.md": the small part of YAML that skill files use. Null when it is no valid skill. */
export function parseSkillFrontmatter(file: string): SkillFrontmatter | null {
  const block = /^---\r?\n([\s\S]*?)\r?\n---/.exec(file)?.[1]
  if (!block)
    return null

  const lines = block.split(/\r?\n/)
  const values = new Map<string, Value>()
  while (lines.length) {
    const pair = readPair(lines.shift()!)
    if (!pair)
      continue
    const [key, text] = pair
    const blockValue = BLOCK_VALUE.exec(text)
    if (blockValue)
      values.set(key, takeBlockValue(lines, Number(blockValue[1])))
    else
      values.set(key, unquote(text) || takeRecord(lines))
  }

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
