/*
 * Compares a translation with the English texts and reports each deviation as a problem of the
 * whole file. Both sides are flat records from key to text: the rule flattens the translation
 * itself, while the English option has to arrive flat. Missing and surplus keys are found first,
 * then the parts that a translator must keep are compared for keys on both sides.
 */
import type { Rule } from 'eslint'
import type { Texts } from './messageTextsRule.ts'
import { flattenTexts } from './messageTextsRule.ts'

/**
 * Order and repetition do not count: "{count} step | {count} steps" yields "count", just as a
 * single {count} does.
 */
const sorted = (found: Iterable<string | undefined>) => [...new Set(found)].sort().join(', ') || 'none'

/** What a translation may not change. */
const PARTS: Record<string, (text: string) => string> = {
  'values': text => sorted([...text.matchAll(/\{\s*([a-z]\w*)\s*\}/gi)].map(([, name]) => name)),
  'links': text => sorted([...text.matchAll(/@(?:\.\w+)?:(?:\{'([^']+)'\}|([\w.]+\w))/g)].map(([, quoted, plain]) => quoted ?? plain)),
  'number of forms': text => String(text.replaceAll('{\'|\'}', '').split('|').length),
}

export function compareTranslation(english: Texts, translation: Texts): string[] {
  const missing = Object.keys(english).filter(key => !Object.hasOwn(translation, key)).map(key => `"${key}" is missing.`)
  const surplus = Object.keys(translation).filter(key => !Object.hasOwn(english, key)).map(key => `"${key}" is no text of the program.`)
  // Missing keys are skipped here, as they are reported already and have no text to take apart.
  // One text can yield several messages, one for each part that differs.
  const different = Object.entries(english).filter(([key]) => Object.hasOwn(translation, key)).flatMap(([key, text]) => Object.entries(PARTS)
    .filter(([, partOf]) => partOf(text) !== partOf(translation[key]!))
    .map(([name, partOf]) => `"${key}" needs other ${name}: ${partOf(text)}, not ${partOf(translation[key]!)}.`))
  return [...missing, ...surplus, ...different]
}

/** French signs stand behind a no-break blank; behind a plain one they may begin a line alone. */
export function findLooseSigns(french: Texts): string[] {
  // Gives one message for a key, however many loose signs its text has. A double colon is spared,
  // because " :" must not be followed by another colon.
  return Object.entries(french)
    .filter(([, text]) => / [?!;»%]| :(?!:)|« /.test(text))
    .map(([key]) => `"${key}" needs no-break blanks beside its signs.`)
}

/** Reports where a translation has fallen behind the English texts, which come as an option. */
export const translationsRule: Rule.RuleModule = {
  meta: { type: 'problem', schema: [{ type: 'object' }] },
  create: context => ({
    Program(node) {
      const translation = flattenTexts(JSON.parse(context.sourceCode.text) as object)
      // The signs are checked in the French file alone, which is known by the end of its name.
      const looseSigns = context.filename.endsWith('fr_FR.json') ? findLooseSigns(translation) : []
      for (const message of [...compareTranslation(context.options[0] as Texts, translation), ...looseSigns])
        context.report({ node, message })
    },
  }),
}
