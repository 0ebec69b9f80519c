import type { Plugin } from 'vite'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

/** A section's texts by their names, and the sections in it. */
interface Texts { [name: string]: string | Texts }

/** A key in quotes, or the beginning of one that the code completes. */
const KEY = /(['"`])([a-z]\w*\.[\w.-]*)(\1|\$\{)/gi
/** Some texts hold others. */
const LINK = /@(?:\.\w+)?:([a-z]\w*\.[\w.-]*\w)/gi

/** The texts whose keys stand in a file, whole or by their beginning. */
export function findNamedTexts(code: string, texts: Texts): Texts {
  const found: Texts = {}
  function take(from: Texts, [name, ...rest]: string[], isBeginning: boolean, to: Texts): void {
    for (const [key, text] of Object.entries(from)) {
      if (rest.length > 0) {
        if (key === name && typeof text === 'object')
          take(text, rest, isBeginning, (to[key] ??= {}) as Texts)
      }
      else if ((key === name || (isBeginning && key.startsWith(name!))) && to[key] !== text) {
        to[key] = text
        for (const [, linked] of JSON.stringify(text).matchAll(LINK))
          take(texts, linked!.split('.'), false, found)
      }
    }
  }
  for (const [, , key, end] of code.matchAll(KEY))
    take(texts, key!.split('.'), end === '${' || key!.endsWith('.'), found)
  return found
}

/** All but the words at the top level. */
export function readSections(folder: string): Texts {
  return Object.fromEntries(readdirSync(folder).filter(file => file !== 'words.json')
    .map(file => [file.slice(0, -'.json'.length), JSON.parse(readFileSync(join(folder, file), 'utf8')) as Texts]))
}

/**
 * Every file of the page brings the English texts that it names. So nobody has to load them, and the first
 * script holds none of what opens later. The words at the top level are always there.
 */
export function textsWithFiles(folder: string): Plugin {
  let texts: Texts | undefined
  return {
    name: 'texts-with-files',
    watchChange: () => texts = undefined,
    transform: {
      filter: { id: { include: /\.(?:ts|vue)(?:\?vue&type=(?:script|template).*)?$/, exclude: /node_modules/ } },
      handler(code) {
        texts ??= readSections(folder)
        const found = findNamedTexts(code, texts)
        const sections = Object.keys(found)
        sections.forEach(section => this.addWatchFile(join(folder, `${section}.json`)))
        // The import stands on the first line, not above it, so that errors still name the right line.
        return sections.length === 0
          ? undefined
          : { code: `import { addTexts as $addTexts } from '#ui/core/i18n/baseCatalogue.ts'; $addTexts(${JSON.stringify(found)}); ${code}`, map: null }
      },
    },
  }
}
