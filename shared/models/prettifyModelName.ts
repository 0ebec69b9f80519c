/*
 * Makes a name to show from a model's id. A closing remark with "default" or "recommended" is cut
 * off first; then file names, names with blanks or brackets, and bare ids are treated differently.
 */
import { nameOfModelFile } from './nameOfModelFile.ts'

const BRANDS: Record<string, string> = { gpt: 'GPT', claude: 'Claude', gemini: 'Gemini' }

function prettifyPart(part: string, index: number): string {
  const word = part.toLowerCase()
  if (index === 0 && Object.hasOwn(BRANDS, word))
    return BRANDS[word]!
  if (word === 'max')
    return 'Max'
  // Comes before the test of length, so that "4o" does not become "4O".
  if (/^\d/.test(part))
    return part
  return part.length <= 3 ? part.toUpperCase() : part.charAt(0).toUpperCase() + part.slice(1)
}

/** "gpt-5.1-codex-max" as "GPT-5.1-Codex-Max". Names that are written for people already stay as they are. */
export function prettifyModelName(name: string): string {
  const trimmed = name.trim()
  const remark = /\s*\([^()]*(?:default|recommended)[^()]*\)$/i.exec(trimmed)
  const text = (remark ? trimmed.slice(0, remark.index) : trimmed).trim()
  if (/\.gg(?:uf|ml)$/i.test(text))
    return nameOfModelFile(text)
  if (/[() ]/.test(text))
    return text.replaceAll(/\bMAX\b/g, 'Max')
  return text.split(/[/_\s-]+/).filter(Boolean).map(prettifyPart).join('-')
}
