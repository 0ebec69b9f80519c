import { changeOutsideCode } from '../render/codeRanges.ts'
import { trimFormula } from '../render/formulaOrText.ts'
import { keepPipesInCells } from '../render/keepPipesInCells.ts'
import { normalizeMathDelimiters } from '../render/normalizeMathDelimiters.ts'
import { DOLLAR } from '../render/standIns.ts'

/** Stands for a dollar sign whose backslash has to stay. */
const WRITTEN_DOLLAR = '\uFDD4'
const FORMULA = /(?<=\\\()(?:(?!\\[()[\]]).)+(?=\\\))/g

/** Most models write `\( x \)`, but "$ x $" is text elsewhere. */
const trimFormulas = (text: string): string => text.replace(FORMULA, formula => formula.trim() ? trimFormula(formula) : formula)

/** Writes the formulas of a reply as most programs read them: between dollar signs, and in tables without "|". */
export function withCommonFormulas(markdown: string): string {
  const text = keepPipesInCells(markdown, true)
  if (!/\\(?:[([]|begin\{)/.test(text))
    return text
  const kept = text.replaceAll(String.raw`\$`, WRITTEN_DOLLAR)
  return normalizeMathDelimiters(changeOutsideCode(kept, trimFormulas))
    .replaceAll(DOLLAR, '$')
    .replaceAll(WRITTEN_DOLLAR, String.raw`\$`)
}
