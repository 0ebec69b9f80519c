/*
 * Finds translations that are bundled with the program, lays its own wording over a translation,
 * and takes apart a locale file that a person picked. The two globs give maps from path to loader,
 * so a file's text is loaded only when its loader is called. Bundled files are looked up by file
 * name, and the raw text goes back to the caller to be parsed.
 */
import type { MessageTree } from './baseCatalogue.ts'
import { isRecord } from '#shared/isRecord.ts'
import { logWarn } from '../log/log.ts'
import { localeFileName, normalizeLocaleCode } from './localeCodes.ts'

type FileLoaders = Record<string, () => Promise<string>>

/** Whole translations that come with the program. */
const BUILT_IN_LOCALE_FILES: FileLoaders = import.meta.glob<string>('../../../locales/full/*.json', { query: '?raw', import: 'default' })
/** The program's own wording of some keys, laid over every translation of a language. */
const LOCALE_OVERRIDE_FILES: FileLoaders = import.meta.glob<string>('../../../locales/overrides/*.json', { query: '?raw', import: 'default' })

/** The languages that need no server. */
export function builtInLocales(): string[] {
  // A path ending in `/de_DE.json` gives `de_DE`, which becomes `de-DE`.
  return Object.keys(BUILT_IN_LOCALE_FILES).map(path => normalizeLocaleCode(path.slice(path.lastIndexOf('/') + 1, -'.json'.length)))
}

/**
 * The slash makes the whole file name count: `DE.json` does not match `/de_DE.json`. The result is
 * the loader, not yet called.
 */
const findFile = (files: FileLoaders, fileName: string) => Object.entries(files).find(([path]) => path.endsWith(`/${fileName}`))?.[1]

export async function findBundledLocaleFile({ code, fileName }: { code: string, fileName?: string }): Promise<{ fileName: string, raw: string } | null> {
  // A given file name is tried first, then the code with underscores, so `de-DE` looks for
  // `de_DE.json`.
  const candidates = [fileName?.replace(/^\.\//, ''), `${code.replaceAll('-', '_')}.json`].filter(name => name !== undefined && name !== '') as string[]
  for (const candidate of candidates) {
    const raw = await findFile(BUILT_IN_LOCALE_FILES, candidate)?.()
    if (raw)
      return { fileName: candidate, raw }
  }
  return null
}

/**
 * `kit.dialog` passes, `a..b` does not. Names that lead to an object's prototype are refused
 * because `setMessage` walks and writes along the key.
 */
const isKeyPath = (key: string) => /^\w+(?:\.\w+)*$/.test(key) && !/(?:^|\.)(?:__proto__|constructor|prototype)(?:\.|$)/.test(key)

/** Sets a text at its dotted key and makes the sections on the way. */
function setMessage(messages: MessageTree, key: string, text: string): void {
  const segments = key.split('.')
  const last = segments.pop()!
  let node = messages
  for (const segment of segments) {
    // A plain text that stands where a section is needed gives way to an empty section.
    if (!isRecord(node[segment]))
      node[segment] = {}
    node = node[segment] as MessageTree
  }
  node[last] = text
}

/**
 * Changes the given messages in place and returns the same object. When the overrides cannot be
 * loaded or parsed, the translation is still returned and only a warning is logged.
 */
export async function applyBundledLocaleOverrides({ code, messages }: { code: string, messages: MessageTree }): Promise<MessageTree> {
  try {
    const raw = await findFile(LOCALE_OVERRIDE_FILES, localeFileName(normalizeLocaleCode(code)))?.()
    const overrides: unknown = raw && JSON.parse(raw)
    if (isRecord(overrides)) {
      for (const [key, text] of Object.entries(overrides)) {
        if (typeof text === 'string' && isKeyPath(key))
          setMessage(messages, key, text)
      }
    }
  }
  catch (error) {
    logWarn(`Failed to apply bundled locale overrides for ${code}:`, error)
  }
  return messages
}

export interface ParsedLocaleFile { code: string, label: string, messages: MessageTree }

/** What a locale file holds that a person has chosen. */
export function parseLocaleFile(payload: unknown, fileName: string): ParsedLocaleFile {
  if (!isRecord(payload))
    throw new Error('Invalid locale file payload')
  // The two describing entries are split off so that only texts remain as messages.
  const { __localeCode: codeText, __meta: meta, ...messages } = payload
  // The file name, without its last extension, serves only when `__localeCode` is no string. A
  // string that is no valid code ends in the error below.
  const code = normalizeLocaleCode(typeof codeText === 'string' ? codeText : fileName.replace(/\.[^./]+$/, ''))
  if (!code)
    throw new Error('Unable to determine locale code')
  const label = isRecord(meta) && typeof meta.name === 'string' ? meta.name : code
  return { code, label, messages: messages as MessageTree }
}
