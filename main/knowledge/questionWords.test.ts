import { DatabaseSync } from 'node:sqlite'
import { expect, it } from 'vitest'
import { createWordShare, findNamed, shortenUnknown, toIndexText, toTextQuery } from './questionWords.ts'

it.each([
  ['flat of 80 m2', 'The flat has 80\u00A0m² and two rooms'],
  ['14C dating', 'It was dated by its share of ¹⁴C'],
  ['about 10^5 cells', 'Samples held 10⁵ of them'],
  ['10^-3', 'less than 10⁻³ mol'],
  ['Does CO2 sink?', 'CO2 is heavier than air'],
  ['Does CO2 sink?', 'CO₂ is heavier than air'],
  ['Is CO₂ heavy?', 'CO2 sinks'],
  ['217/2026', 'परिपत्र २१७/२०२६'],
  ['अंतिम', 'अन्तिम तिथियों में वृद्धि'],
  ['दान', 'दानों की रसीद'],
  ['کتابهای کریمی', 'كتاب‌هاي كريمي'],
])('finds %s in: %s', (question, text) => {
  const db = new DatabaseSync(':memory:')
  db.exec('CREATE VIRTUAL TABLE texts USING fts5 (text)')
  const add = db.prepare('INSERT INTO texts VALUES (?)')
  // The added texts are near misses, such as "m3" for "m2" and "दिन" for "दान": a query that is
  // too loose returns more than one row.
  for (const other of [text, 'Nothing like it: m3, 13C, 104, 10 and 3', 'दिन'])
    add.run(toIndexText(other))
  expect(db.prepare('SELECT text FROM texts WHERE texts MATCH ?').all(toTextQuery(question, ' OR '))).toEqual([{ text: toIndexText(text) }])
})

it('lets a text pass that has the one thing which a question names, and none for an amount', () => {
  // "srv" and "203" weigh 18 of 335, about 0.05, which the name lifts to 0.1. The number 15000
  // ends in "00", so its 25 of 481 is not lifted.
  expect(createWordShare('Which operating system does srv-203 have, and who is responsible?')('srv-203;10.0.3.9')).toBe(0.1)
  expect(createWordShare('Which force accelerates a lorry of 15000 kg continuously for several minutes?')('15000;10.0.3.9')).toBeLessThan(0.1)
})

it('takes raised digits for the same words', () => {
  expect(createWordShare('m2 10^5')('120 m² with 10⁵ cells')).toBe(1)
})

it('gives Korean words the weight of their letters', () => {
  // In letters both Korean words have length 5 and weigh 25 each beside 36 for "GitHub": 50 of 86.
  // Counted in whole signs they would reach 8 of 44.
  expect(createWordShare('GitHub 토큰 만료')('개인 토큰 만료 설정')).toBeGreaterThan(0.5)
})

it('shortens words that no text has, but no names with digits', () => {
  // Two thirds of a word remain, rounded up: 5 of 7 letters, 6 of 9.
  expect(shortenUnknown('Договір з Шевченком, uuidv4, 東京都庁舎前 known…', word => Number(word === 'known'))).toBe('Догов✂ з Шевчен✂, uuidv4, 東京都庁舎前 known…')
  // Lists have numbers of parts with further letters behind them.
  expect(shortenUnknown('TPS62840, 1N4148 or LM358? AB123CD, 2026', word => Number(word === 'lm358'))).toBe('TPS62840✂, 1N4148✂ or LM358? AB123CD, 2026')
})

it.each([
  ['What did Best Buy earn in FY2018?', ['BESTBUY_2018_10K.pdf']],
  ['劳动合同什么时候到期？', ['劳动合同.docx']],
  ['How much time is left?', []],
  ['Which species has a virus?', []],
  // A title that shares more words, but few of its own, names nothing itself.
  ['What did Nike do in 2018 and how much did it earn at the end?', ['NIKE_2018_10K.pdf']],
])('tells which files are named: %s', (question, expected) => {
  // The title about the Romans shares nine words with the last question, but their 45 points stay
  // under 0.4 of its 120. Nike's report has 10 of 20.
  const names = ['BESTBUY_2018_10K.pdf', 'BESTBUY_2019_10K.pdf', 'NIKE_2018_10K.pdf', '劳动合同.docx', 'Time.md', 'A novel virus in three species of bats from caves along northern rivers.pdf', 'What the Romans did and how much it cost them at the end of their long and glorious reign over so many other peoples of the ancient world.pdf']
  // At 3, "time" alone stays below the rarity that a name needs; any other word passes with 5.
  const rarityOf = (word: string) => word === 'time' ? 3 : 5
  expect(findNamed(question, names.map(fileName => ({ fileName })), rarityOf).map(({ fileName }) => fileName)).toEqual(expected)
})
