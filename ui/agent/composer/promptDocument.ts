import type { JSONContent } from '@tiptap/core'

/** A file or command in a prompt: one thing for its writer, a text for the agent. */
export interface PromptPill {
  kind: 'file' | 'folder' | 'command'
  label: string
  text: string
  /** The file's path below the agent's folder. */
  path: string | null
}

const escapeName = (name: string): string => name.replace(/[[\]\\]/g, '\\$&')

/** The form in which agents themselves write files into prompts; messages show it as a link. */
export function filePill({ fileName, relativePath, isDirectory }: { fileName: string, relativePath: string, isDirectory?: boolean }): PromptPill {
  const end = isDirectory ? '/' : ''
  const path = relativePath + end
  return {
    kind: isDirectory ? 'folder' : 'file',
    label: fileName + end,
    path: relativePath,
    text: `[@${escapeName(fileName + end)}](${/[\s()]/.test(path) ? `<${path}>` : path})`,
  }
}

export const commandPill = (name: string): PromptPill => ({ kind: 'command', label: name, text: `/${name}`, path: null })

const FILE = /\[@((?:\\.|[^\\\]])+)\]\((?!https?:)(?:<([^<>]+)>|([^\s()<>]+))\)/g
const COMMAND = /^\/(\S+)(?=\s|$)/

function pillOfFile([text, name, spacedPath, plainPath]: RegExpMatchArray): PromptPill {
  const path = spacedPath ?? plainPath!
  return { kind: path.endsWith('/') ? 'folder' : 'file', label: name!.replace(/\\(.)/g, '$1'), path: path.replace(/\/$/, ''), text }
}

/** The prompt for titles and other lines that nobody edits. */
export const readablePrompt = (text: string): string => text.replace(FILE, (...match) => `@${pillOfFile(match as unknown as RegExpMatchArray).label}`)

/** A sent prompt names files by their paths, since several may have the same name. */
export const promptWithPaths = (text: string): string => text.replace(FILE, '@$2$3')

function lineParts(line: string, isCommand: (name: string) => boolean): (string | PromptPill)[] {
  const command = COMMAND.exec(line)?.[1]
  const parts: (string | PromptPill)[] = command && isCommand(command) ? [commandPill(command)] : []
  let end = parts.length > 0 ? command!.length + 1 : 0
  for (const match of line.matchAll(FILE)) {
    parts.push(line.slice(end, match.index), pillOfFile(match))
    end = match.index + match[0].length
  }
  return [...parts, line.slice(end)]
}

/** A prompt as the editor holds it: a paragraph for each line. */
export function toPromptDocument(text: string, isCommand: (name: string) => boolean): JSONContent {
  const toNode = (part: string | PromptPill): JSONContent => typeof part === 'string' ? { type: 'text', text: part } : { type: 'pill', attrs: { ...part } }
  const lines = text.split(/\r\n?|\n/)
  return {
    type: 'doc',
    content: lines.map((line, index) => ({
      type: 'paragraph',
      content: lineParts(line, index === 0 ? isCommand : () => false).filter(part => part !== '').map(toNode),
    })),
  }
}
