/*
 * Lets a block grow word by word, as if it were being written, and asks for its side after each
 * word. The last side has to be the expected one, and the side may change only once on the way.
 */
import { expect, it } from 'vitest'
import { isFromRight, runsFromRight } from './textDirection.ts'

it.each([
  ['Siemens تدفع المبلغ إلى Gulf Pearl قبل نهاية الشهر.', 'من يدفع؟\n', true],
  ['Siemens تدفع المبلغ إلى Gulf Pearl قبل نهاية الشهر.', '', true],
  ['Microsoft Excel הוא הכלי המתאים', 'איזה כלי?\n', true],
  ['What does كل عام وأنتم بخير mean?', '', false],
  ['Use Microsoft Visual Studio Code for this.', 'أي محرر؟ أريد الكتابة.\n', false],
  ['Say السلام عليكم when you enter the room.', 'Here is how to greet people.\n', false],
  ['لخص https://www.example.com/articles/how-to-write من فضلك', '', true],
  ['والعقد بين Gulf Pearl LLC and Siemens Energy Global', 'من يدفع؟\n', true],
  ['2026: 5 €', 'من يدفع؟\n', true],
  ['2026: 5 €', 'Who pays?\n', false],
])('finds the side at which a growing block begins, and changes it once at most: %s below %j', (block, before, expected) => {
  const sides = block.split(' ').map((_, index, words) => {
    const shown = words.slice(0, index + 1).join(' ')
    return runsFromRight(shown, isFromRight(before + shown))
  })
  expect(sides.at(-1)).toBe(expected)
  // Below "من يدفع؟", the word "Siemens" alone still runs from the left. The first Arabic word
  // then brings the lead to 0, and the block changes sides for good.
  expect(sides.filter((side, index) => index > 0 && side !== sides[index - 1]).length).toBeLessThanOrEqual(1)
})
