const RIGHT_TO_LEFT = /(?=\p{L})[\p{sc=Arabic}\p{sc=Hebrew}\p{sc=Syriac}\p{sc=Thaana}]/u
const LEFT_TO_RIGHT = /(?=\p{L})[^\p{sc=Arabic}\p{sc=Hebrew}\p{sc=Syriac}\p{sc=Thaana}]/u
const WORD = /\p{L}[\p{L}\p{M}\u200C]*/gu
/** A sentence such as "What does كل عام وأنتم بخير mean?": the second word of a name mostly has a capital. */
const BEGINS_FROM_LEFT = /^\P{L}*[\p{Lu}\p{Ll}]\S* \p{Ll}/u
/** Of the result "2 – 1" an Arabic reader reads the 2 first, at the right. */
const NUMBERS_IN_TURN = /\d\s*[^\d\s.,]+\s*\d/

export const hasRightToLeft = (text: string): boolean => RIGHT_TO_LEFT.test(text)

/** Whether a text is written from the right. Its beginning tells: it may open with a name, in Latin letters mostly the longer one, so one script must be some words ahead. */
export function isFromRight(text: string): boolean {
  let lead = 0
  for (const [word] of text.matchAll(WORD)) {
    lead += hasRightToLeft(word) ? 1 : -1
    if (lead === 3 || lead === -5)
      break
  }
  return lead >= 0 && hasRightToLeft(text) && !BEGINS_FROM_LEFT.test(text)
}

/** Whether a block of such a text is read from the right. As in browsers it is if its first word is. A first word from the left may be a name: the others take over at once where the whole text runs from the right, and else when they are four words ahead. */
export function runsFromRight(block: string, isTextFromRight: boolean): boolean {
  let begins: boolean | undefined
  let lead = 0
  for (const [word] of block.matchAll(WORD)) {
    const isRightToLeft = hasRightToLeft(word)
    begins ??= isRightToLeft
    lead += isRightToLeft ? 1 : -1
    if (begins || lead === (isTextFromRight ? 0 : 4))
      return true
  }
  return begins ?? isTextFromRight
}

/** Whether a part of a block surely runs the other way. Of "Python: …" in an Arabic list nobody can say. */
export function runsAgainst(isBlockFromRight: boolean, text: string): boolean {
  const [isRightToLeft, isLeftToRight] = [RIGHT_TO_LEFT.test(text), LEFT_TO_RIGHT.test(text)]
  return isBlockFromRight ? !isRightToLeft && (isLeftToRight || !NUMBERS_IN_TURN.test(text)) : isRightToLeft && !isLeftToRight
}
