import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { beginningOf } from '#ui/core/texts/beginningOf.ts'
import { withoutPiledSigns } from '#ui/core/texts/withoutPiledSigns.ts'

/** The program fills these in itself; they hold nothing of the user's. */
const BUILT_IN = ['ENVIRONMENT_NAME', 'LOCAL_DATE', 'LOCAL_DATE_TIME', 'LOCAL_TIMEZONE']
const REFERENCES = new RegExp(`\\{VORN_(?!(?:${BUILT_IN.join('|')})\\})`, 'gi')

/** A copy in which all texts went through the function, at any depth, with the names of their fields. */
function withTexts<T>(value: T, change: (text: string, field?: string) => string, field?: string): T {
  if (typeof value === 'string')
    return change(value, field) as T
  if (Array.isArray(value))
    return value.map(item => withTexts(item, change)) as T
  if (typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype)
    return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, withTexts(item, change, name)])) as T
  return value
}

/** What somebody else has written, so that it gets none of the user's own variables. The built-in ones stay. */
export const withoutForeignVariables = <T>(value: T): T => withTexts(value, text => text.replace(REFERENCES, '{ VORN_'))

/** Names the user's own variables that would be filled into the value. */
export function namesOfVariables(value: unknown): string[] {
  const names = new Set<string>()
  withTexts(value, (text) => {
    for (const [, name] of text.matchAll(/\{VORN_(\w+)\}/g))
      names.add(name!.toUpperCase())
    return text
  })
  return [...names].filter(name => !BUILT_IN.includes(name))
}

/** What a value lacks whose variables have been filled in, if anything. A server would take the name for the value. */
export function describeMissingVariables(filled: unknown): string | undefined {
  const names = namesOfVariables(filled)
  return names.length > 0 ? t('environment.missingVariable', { name: formatList(names) }) : undefined
}

/** Lists show these whole: one of some million letters would hold them up each time. */
const LONGEST = new Map([['name', 1000], ['title', 1000], ['toolId', 1000], ['description', 100_000]])

/** What somebody else has written, as far as a browser can show it. */
export function withShowableTexts<T>(value: T): T {
  return withTexts(value, (text, field = '') => withoutPiledSigns(beginningOf(text, LONGEST.get(field) ?? text.length)))
}

/** Shows what imported items would do with the user's variables, a sentence each. True when they may. */
export type AskAboutVariables = (uses: string[]) => Promise<boolean>

/** For texts that a model gets. A name of several lines could look like a sentence of ours. */
export function describeUseByModel({ name }: { name: string }, variables: string[]): string {
  return t('environment.foreign.useByModel', { name: name.replaceAll(/\s+/g, ' '), variables: formatList(variables) })
}

/** Imported items as they may be stored: the user is asked before any of them gets a variable of theirs. */
export async function admitItems<T>(given: readonly T[], describeUse: (item: T, names: string[]) => string, ask: AskAboutVariables): Promise<T[]> {
  const items = given.map(withShowableTexts)
  const uses = items.flatMap((item) => {
    const names = namesOfVariables(item)
    // An empty description says that the variables stand where nothing fills them in.
    return names.length > 0 ? describeUse(item, names) || [] : []
  })
  return uses.length === 0 || await ask(uses) ? items : items.map(withoutForeignVariables)
}
