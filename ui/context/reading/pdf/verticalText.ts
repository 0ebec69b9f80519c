import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'
import { heightOf, isLevel, leftOf, sizeOf } from './textPlaces.ts'

/** How the signs from U+FE10 and from U+FE30 on, which vertical fonts have, are written elsewhere. */
const SIGNS = ['，、。：；！？〖〗…', '‥—–＿＿（）｛｝〔〕【】《》〈〉「」『』﹅﹆［］']

/** In level lines such signs are the halves of a brace below a formula. */
function writeSigns(text: TextItem): TextItem {
  return text.dir !== 'ttb'
    ? text
    : {
        ...text,
        str: text.str.replace(/[\uFE10-\uFE19]/g, sign => SIGNS[0]![sign.charCodeAt(0) - 0xFE10]!).replace(
          /[\uFE30-\uFE48]/g,
          sign => SIGNS[1]![sign.charCodeAt(0) - 0xFE30]!,
        ),
      }
}

const LETTER = /^[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\uFE10-\uFE48] ?$/u

const isWord = ({ str }: TextItem): boolean => str.trim() !== ''

/** Whether a text goes on in the vertical line of the text before. Dashes and Latin words lie on their side there. */
function isBelow(text: TextItem, before: TextItem): boolean {
  const drop = heightOf(before) - (isLevel(before) ? 0 : before.width) - heightOf(text)
  return Math.abs(leftOf(text) - leftOf(before)) < sizeOf(text) / 2 && drop > 0 && drop < sizeOf(text) * 1.75
}

/** Some programs set each letter of a vertical line by itself, which the reader takes for a line. */
function joinLetters(texts: readonly TextItem[]): readonly TextItem[] {
  const words = texts.filter(isWord)
  const joints = words.filter((word, index) => index > 0 && LETTER.test(word.str) && LETTER.test(words[index - 1]!.str) && isBelow(word, words[index - 1]!))
  // In a table single letters may stand below each other.
  if (joints.length <= words.length / 2)
    return texts
  const joined: TextItem[] = []
  for (const text of texts) {
    const place = joined.findLastIndex(isWord)
    const before = joined[place]
    // A blank between the two texts means nothing: the reader of PDFs measures gaps only to the right.
    if (before && isWord(text) && isBelow(text, before))
      joined.splice(place, joined.length, { ...before, str: before.str.replace(/ $/, ''), hasEOL: false })
    joined.push({ ...text, dir: 'ttb' })
  }
  return joined
}

/** Writes vertical Japanese and Chinese lines as level ones. */
export const levelVertical = (texts: readonly TextItem[]): readonly TextItem[] => joinLetters(texts).map(writeSigns)
