import { tidy } from './officeText.ts'

/** In a page header, the first sign stands in place of the page's number, the second one before the number of all pages. */
export const PAGE_NUMBER = '\uFDD1'
export const PAGE_COUNT = '\uFDD2'

/** "1/3" or "1 of 3". */
const NUMBER_AND_COUNT = /\uFDD1[ \u00A0/]*(?:\p{Ll}{1,3}[ \u00A0/]*)?(?:\uFDD2\p{N}+)+/gu
const withoutPageNumbers = (header: string) => header.replace(NUMBER_AND_COUNT, PAGE_NUMBER).replace(/ ?\uFDD1(?=\s|$)|[\uFDD1\uFDD2]/g, '')

/** What stands above pages of a section. Each section has a number of its own, from 0 on. */
export interface PageHeader { text: string, section?: number }

/** Writes before a text what stands above its pages, such as whose letter it is. A header that only later sections have belongs to a chapter, or to one of many letters: then none is sure to hold for the whole text. */
export function addHeaders(text: string, headers: PageHeader[]): string {
  const shown = headers
    .map(header => ({ text: tidy(withoutPageNumbers(header.text), '\n'), section: header.section }))
    .filter(header => /\p{L}/u.test(header.text))
  const first = new Set(shown.filter(({ section }) => !section).map(header => header.text))
  const isSure = first.size > 0 && shown.every(header => first.has(header.text))
  // A scan below a letterhead stays without a text.
  return isSure && text.trim() ? `${[...first].join('\n')}\n\n${text.replace(/^\s*\n/, '')}` : text
}
