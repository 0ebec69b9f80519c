/*
 * Runs the message and title searches against a workspace database that is opened before each
 * test. Every test writes conversations first, then splits, then messages, since each row names
 * the one before it. No step here fills the search index, so what the searches find also shows
 * that writes to the tables reach it. Most expectations compare sorted ids; those about ranking
 * keep the order in which the search answers.
 */
import { beforeEach, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaConversationTexts as conversations, schemaConversationTextMessages as messages, schemaConversationTextChatSplits as splits } from '../schema/schema.ts'
import { searchConversationTexts } from './conversationTexts.ts'
import { searchMessages } from './messageSearch.ts'

// The tests use the same ids again, such as 'c' and 's', so none may see the rows of the one
// before.
beforeEach(openTestWorkspaceDb)

it('finds messages by words, whatever signs one types', async () => {
  const db = getWorkspaceDb()
  await db.insert(conversations).values({ id: 'c', title: 'Zoo' })
  await db.insert(splits).values({ id: 's', conversationId: 'c' })
  const texts = { a: 'Quokkas eat grass, and "AND" is a word.', b: 'A quokka sleeps.', c: 'Nothing here' }
  await db.insert(messages).values(Object.entries(texts).map(([id, text]) => ({ id, chatSplitId: 's', role: 'user', content: { text } })))

  // Sorting takes the ranking out of these comparisons: only which messages are found counts.
  const find = async (text: string) => (await searchMessages(text, 10)).unwrap().map(({ messageId }) => messageId).sort()
  expect(await find('quok')).toEqual(['a', 'b'])
  // AND must count as a typed word, not as an operator of the index. 'b' has the quokka but not
  // the other two words.
  expect(await find('eat "quokka" (AND')).toEqual(['a'])
  // Without a letter or digit the list of words is empty, so the index is not asked at all; an
  // empty MATCH would be an error.
  expect(await find('*" -()')).toEqual([])
  await db.insert(messages).values({ id: 'd', chatSplitId: 's', role: 'user', content: { text: '吾輩は猫である。Its name is Mike.' } })
  // The sign stands in the middle of a run without blanks, where a search for beginnings of words
  // cannot find it.
  expect(await find('猫で')).toEqual(['d'])
  expect(await find('猫 mik')).toEqual(['d'])
  expect(await find('猫 dog')).toEqual([])
  await db.insert(messages).values({ id: 'e', chatSplitId: 's', role: 'user', content: { text: 'وصل أخيرًا إلى البيت' } })
  // The first text lacks the vowel mark of the stored word, and the second leaves out the word
  // between its two.
  for (const text of ['أخيرا', 'أخيرًا البيت', 'وصل'])
    expect(await find(text)).toEqual(['e'])
  const names = { capitals: 'YILMAZ', small: 'Yılmaz', gift: 'दान', day: 'दिन' }
  await db.insert(messages).values(Object.entries(names).map(([id, text]) => ({ id, chatSplitId: 's', role: 'user', content: { text } })))
  // Marks cannot simply be dropped: the two Hindi words differ in nothing but a vowel sign, and
  // only one may be found.
  expect([await find('yılmaz'), await find('दान')]).toEqual([['capitals', 'small'], ['gift']])
  const others = { f: 'Im Kaufhaus in der Langen Straße', g: 'getUserName() in C++ 😀', h: 'cc', i: 'The café in Łódź: “don’t”' }
  await db.insert(messages).values(Object.entries(others).map(([id, text]) => ({ id, chatSplitId: 's', role: 'user', content: { text } })))
  // What the program asks a member of a crew repeats the user's words.
  await db.insert(messages).values({ id: 'crew', chatSplitId: 's', role: 'user', content: { text: 'Im Kaufhaus in der Langen Straße' }, extras: { hiddenFromCrewContext: true } })
  // 'haus' ends a word, so the index alone would miss it. 'c++' must not shrink to 'c', which
  // would also find 'cc' as a beginning. The message 'crew' has the same text as 'f' and must stay
  // out of the first two results.
  const found = { 'haus': 'f', 'strasse kauf': 'f', 'username': 'g', 'c++': 'g', '😀': 'g', 'lodz': 'i', 'don\'t "': 'i', 'cafe, in lodz!': 'i' }
  for (const [text, id] of Object.entries(found))
    expect([text, await find(text)]).toEqual([text, [id]])
  expect((await searchMessages('sleeps', 10)).unwrap()).toMatchObject([{ conversationId: 'c', conversationTitle: 'Zoo', chatSplitId: 's', role: 'user', snippet: 'A quokka sleeps.' }])

  // Old files may hold broken extras, which must not cost all other hits.
  await db.run('DROP TRIGGER after_update_messages')
  // json_extract raises an error on text that is not JSON, which would end the whole query; the
  // json_valid check before it keeps 'a' among the hits.
  await db.run(`UPDATE conversationTextMessages SET extras = '' WHERE id = 'a'`)
  expect(await find('quok')).toEqual(['a', 'b'])
})

it('puts what holds the words themselves before newer ones that have them only inside others', async () => {
  const db = getWorkspaceDb()
  await db.insert(conversations).values([{ id: 'c', title: 'Tax', lastActivityAt: '2023-05-01 10:00:00' }, { id: 'd', title: 'Taxonomy' }, { id: 'e', title: 'Syntax' }])
  await db.insert(splits).values({ id: 's', conversationId: 'c' })
  const texts = { a: 'The tax of 2023', b: 'Syntax', c: 'The tax of 2024', d: 'syntax', e: 'Syntax' }
  await db.insert(messages).values(Object.entries(texts).map(([id, text]) => ({ id, chatSplitId: 's', role: 'user', content: { text } })))
  // The index gives 'c' and 'a', newest first. That is fewer than 3, so the search inside words
  // follows and its newest hit, 'e', takes the last place.
  expect((await searchMessages('tax', 3)).unwrap().map(({ messageId }) => messageId)).toEqual(['c', 'a', 'e'])
  // 'c' has an activity time of its own and still leads, because its title is the word itself.
  expect((await searchConversationTexts('tax', 2)).unwrap()[0]).toMatchObject({ id: 'c' })
})

it('shows an older conversation beside a long one that has the word more often', async () => {
  const db = getWorkspaceDb()
  for (const id of ['old', 'long']) {
    await db.insert(conversations).values({ id, title: id })
    await db.insert(splits).values({ id, conversationId: id })
    await db.insert(messages).values([1, 2, 3].map(number => ({ id: `${id}${number}`, chatSplitId: id, role: 'user', content: { text: 'The kitchen' } })))
  }
  // The first 3 hits all belong to 'long', so the search looks at up to 30. The newest of each
  // conversation then lead, at most 2 of them (half of 3, rounded up), and 'long2' fills the rest.
  expect((await searchMessages('kitchen', 3)).unwrap().map(({ messageId }) => messageId)).toEqual(['long3', 'old3', 'long2'])
})

it('does not stumble over a pasted log or a pasted paragraph', async () => {
  const db = getWorkspaceDb()
  await db.insert(conversations).values({ id: 'c', title: 'Log' })
  await db.insert(splits).values({ id: 's', conversationId: 'c' })
  await db.insert(messages).values({ id: 'a', chatSplitId: 's', role: 'user', content: { text: '[Worker] done\n'.repeat(50_000) } })
  // The text has 700,000 characters in 50,000 lines, and the word stands in each of them.
  expect((await searchMessages('worker', 10)).unwrap()[0]!.snippet).toHaveLength(80)
  expect((await searchMessages('word '.repeat(5000), 10)).unwrap()).toEqual([])
  // Here all words differ, so removing duplicates does not help as it does above; only the cut at
  // MAX_TYPED bounds the terms of the query.
  expect((await searchMessages(Array.from({ length: 5000 }, (_, number) => number).join(' '), 10)).unwrap()).toEqual([])
})

it('finds titles by their words', async () => {
  await getWorkspaceDb().insert(conversations).values([{ id: 'a', title: 'ÜBERSETZUNG [1*]' }, { id: 'b', title: 'Übersetzung 1' }])
  const find = async (text: string) => (await searchConversationTexts(text, 10)).unwrap().map(({ id }) => id).sort()
  expect(await find('übers')).toEqual(['a', 'b'])
  expect(await find('1 ubersetzung')).toEqual(['a', 'b'])
  // With signs, the text is looked for as typed: both titles have a G and a 1, but only one has
  // them joined by this bracket and star.
  expect(await find('G [1*')).toEqual(['a'])
})
