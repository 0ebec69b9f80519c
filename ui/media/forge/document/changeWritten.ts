import { lettersOf, maskSigns, withoutBlanks } from './letters.ts'

/** Puts what was changed in one paragraph into the text as it was written. Answers nothing where its place cannot be told, or little is left of what was there. */
export function changeWritten(written: string, before: string, after: string): string | undefined {
  const mask = maskSigns(before)
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && before[start] === after[start])
    start++
  let end = 0
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end))
    end++
  if (start + end < after.length / 4)
    return undefined
  // Only letters stand in both.
  while (start > 0 && mask[start] === ' ')
    start--
  while (end > 0 && (before.length - end <= start || mask.at(-1 - end) === ' '))
    end--

  const places = maskSigns(written).matchAll(/[^ ]/g).map(({ index }) => index).toArray()
  const [letters, own] = [withoutBlanks(mask), lettersOf(written)]
  const first = withoutBlanks(mask.slice(0, start)).length
  const last = withoutBlanks(mask.slice(0, before.length - end)).length - 1
  // Counted from the beginning, or from the end where the editor has left something out before.
  const shift = own.startsWith(letters.slice(0, last + 1)) ? 0 : own.length - letters.length
  if (shift !== 0 && !own.endsWith(letters.slice(first)))
    return undefined
  const [from, to] = [start > 0 ? places[first + shift] : 0, end > 0 ? places[last + shift]! + 1 : written.length]
  return written.slice(0, from) + after.slice(start, after.length - end) + written.slice(to)
}
