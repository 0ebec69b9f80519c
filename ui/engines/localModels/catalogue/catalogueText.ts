import texts from '#locales/en-US/localCatalogue.json'
import { t } from '#ui/core/i18n/i18n.ts'

const keys = new Map(Object.entries(texts).map(([key, text]) => [text, key]))

/** What the catalogue says, in the program's language as far as the program knows the text. A newer catalogue may say more, in English. */
export function catalogueText(text: string): string {
  const key = keys.get(text)
  return key ? t(`localCatalogue.${key}`) : text
}
