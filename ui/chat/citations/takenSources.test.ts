/*
 * Checks when a citation in a reply may get its source from a message above. Each row gives a
 * reply, the messages above it and the expected sources by number. Most refusals differ in one
 * detail from a case that succeeds, so they show which condition stops the match.
 */
import { expect, it } from 'vitest'
import { takenSources } from './takenSources.ts'

const source = (id: string) => ({ id, url: `https://${id}.example` })
const minister = source('minister')
const mayor = source('mayor')
const other = source('other')
const says = (text: string, ...sources: object[]) => ({ content: [{ type: 'text' as const, text }], extras: { sources } })

const MINISTER = 'The minister wants to widen the harbour by 2030'
const MAYOR = 'The mayor calls this a waste of public money'
const article = says(`${MINISTER} [1]. ${MAYOR} [2][1].`, minister, mayor)

// Matching uses the last twenty letters and digits with the citations behind them, here
// "identheharbourby2030[1]", so bold signs and a different end do not matter. "They dream [5]" is
// too short for that: its 5 counts only because the reply also cites its own source 3.
it.each<[string, string, ReturnType<typeof says>[], Record<number, object>]>([
  ['a sentence that has other marks and another end', `- **${MINISTER}**[1], they say.`, [article], { 1: minister }],
  ['two citations at once', `${MAYOR} [2][1].`, [article], { 1: minister, 2: mayor }],
  ['the first message that has the words', `${MINISTER} [1].`, [article, says(`${MINISTER} [1].`, other)], { 1: minister }],
  ['a number of its own kind', `${MINISTER} [5].`, [says(`${MINISTER} [5].`, { ...minister, number: 5 })], { 5: minister }],
  ['a number of the program\'s beside one of the reply\'s own', 'They dream [5] of a harbour [3].', [says('', { ...minister, number: 5 })], { 5: minister }],
  ['nothing for other words', 'The minister dreams of a harbour twice as wide [1].', [article], {}],
  ['nothing for a pasted text', `${MINISTER} [1].`, [says(`${MINISTER} [1].`), article], {}],
  ['nothing for a number that means two sources', `${MINISTER} [1]. ${MAYOR} [1].`, [article, says(`${MAYOR} [1].`, mayor)], {}],
  ['nothing for a number that has a source in the reply', `${MINISTER} [3].`, [says(`${MINISTER} [3].`, { ...minister, number: 3 })], {}],
  ['nothing where the reply lists its sources itself', `${MAYOR} [2].\n\n- [1] The Harbour Post`, [article], {}],
  ['nothing for code', `\`${MINISTER} [1]\``, [article], {}],
])('takes %s', (_, reply, above, taken) => {
  const own = [{ ...other, number: 3 }]
  // Object.entries yields whole-number keys in ascending order, which is also the order of the
  // result: "[2][1]" gives 1 before 2.
  expect(takenSources(reply, own, above)).toEqual(Object.entries(taken).map(([number, source]) => ({ ...source, number: Number(number) })))
})
