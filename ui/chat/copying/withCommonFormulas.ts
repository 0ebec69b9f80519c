import { changeOutsideCode } from '../render/codeRanges.ts'
import { keepPipesInCells } from '../render/keepPipesInCells.ts'
import { normalizeMathDelimiters } from '../render/normalizeMathDelimiters.ts'
import { DOLLAR } from '../render/steps/promptStep.ts'

/** Signs that no text holds stand for those that have to stay. */
const [WRITTEN_DOLLAR, BRACKET] = ['\uFDD4', '\uFDD5']
const FORMULA = /(\\[([])((?:(?!\\[()[\]]).)+)(?=\\[)\]])/g

/** Most models write `\( x \)`, but "$ x $" is text elsewhere. A blank behind a backslash is a part of the formula. */
function trimFormulas(text: string): string {
  return text.replace(FORMULA, (_, sign: string, formula: string) => sign + (formula.trim().replace(/\\$/, String.raw`\ `) || formula))
}

/** Writes the formulas of a reply as most programs read them: between dollar signs, and in tables without "|". */
export function withCommonFormulas(markdown: string): string {
  const text = keepPipesInCells(markdown, true)
  if (!/\\(?:[([]|begin\{)/.test(text))
    return text
  // "Dear \[Name\]" is text elsewhere.
  const kept = text.replaceAll(String.raw`\$`, WRITTEN_DOLLAR).replace(/\\\[(?!\s)/g, BRACKET)
  return normalizeMathDelimiters(changeOutsideCode(kept, trimFormulas))
    .replaceAll(DOLLAR, '$')
    .replaceAll(WRITTEN_DOLLAR, String.raw`\$`)
    .replaceAll(BRACKET, String.raw`\[`)
}
