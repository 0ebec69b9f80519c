import { expect, it } from 'vitest'
import { nameEquations, showEquation } from './equationFields.ts'

it.each([
  [String.raw`EQ \* jc2 \* "Font:ＭＳ 明朝" \* hps10 \o\ad(\s\up 9(やまだ),山田)`, '山田(やまだ)'],
  [String.raw` eq \o\ac(○,印)`, '㊞'],
  [String.raw`eq \o\ac(○,12)`, '⑫'],
  [String.raw`eq \o\ac(□,1)`, '(1)'],
  [String.raw`EQ \f(1,2)`, ''],
])('shows what an equation field has in a Japanese text: %s', (instruction, shown) => {
  expect(showEquation(instruction)).toBe(shown)
})

it('reads in Word files only equation fields without a result', () => {
  const mark = (type: string) => `<w:fldChar w:fldCharType="${type}"/>`
  const fieldOf = (parts: string[], result = '') => mark('begin') + parts.map(part => `<w:instrText xml:space="preserve">${part}</w:instrText>`).join('') + result + mark('end')
  const textIn = (markup: string) => Array.from(nameEquations(markup).matchAll(/<w:t>([^<]*)/g), ([, text]) => text).join('|')
  const parts = [' ', 'eq \\o\\ac(', '○', ',1)']
  expect(textIn(fieldOf(['PAGE']) + fieldOf(parts) + fieldOf(parts, `${mark('separate')}<w:t>one</w:t>`))).toBe('①|one')
})
