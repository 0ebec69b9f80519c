/*
 * Drives a knowledge store through its client calls and compares what comes back, with SQLite
 * files below a folder of user data. A client is opened before each test, and it and its `store`
 * function sit in two shared variables that the helpers read. Most tests fill a stack with
 * `compose`, which takes an item id and pairs of text and vector, and then search. A chunk id is
 * the item id, a hyphen and the position of the text, so 'a-1' is the second text of item 'a'.
 * Some tests stop the client, change the file by hand and open a second client on the same folder;
 * both variables must then be replaced together, or the helpers would ask the stopped one.
 */
import type { Knowledge } from './knowledgeClient.ts'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { getLoadablePath } from '@photostructure/sqlite-vec'
import { beforeEach, describe, expect, it } from 'vitest'
import { compose, openKnowledge } from './knowledgeClient.ts'

/**
 * These are assigned anew rather than shared across tests, so tables of cases, which are built
 * before a test runs, may reach them only from inside a function.
 */
let knowledge: Knowledge
let store: Knowledge['store']
beforeEach(() => {
  knowledge = openKnowledge()
  store = knowledge.store
})

/**
 * Gives chunk ids in the order of rank; a test that doesn't care about rank sorts them itself. The
 * vector [1, 0] is sent with each kind of search, so a chunk's first number decides how near it
 * is. `request` is spread last and can replace a default, such as the workspace or `matchCount`.
 */
async function find(searchType: 'keyword' | 'semantic' | 'hybrid', queryText: string, request = {}) {
  return (await store('search', { searchType, queryText, queryEmbedding: Float32Array.from([1, 0]), matchCount: 50, ...request })).map(({ chunkId }) => chunkId)
}

/**
 * The defaults are the stack and the workspace that `store` and `compose` use when a test names
 * none. The path is worked out at each call, since `knowledge` changes between tests.
 */
const fileOf = (stack = 's', slug = 'w') => join(knowledge.userDataPath, `data.ks/dbs/${slug}/${stack}.db`)

describe('a new store', () => {
  it('has no vectors\' length until one is given, and keeps that', async () => {
    // Neither a failed search nor a read may create the file, because its vector length would then
    // be unknown. The read gives an empty list instead of failing.
    await expect(store('search', { searchType: 'keyword', queryText: 'cat', matchCount: 5 })).rejects.toThrow('Vector dimensions are required to initialize sqlite-vec database')
    expect(await store('getKnowledgeStackDocuments', {})).toEqual([])
    expect(existsSync(fileOf())).toBe(false)
    await store('createDb', { vectorDimensions: 2 })
    // A second length is no error: the call resolves, warns and leaves the length at 2. The
    // refusal of a vector of three numbers below shows that the first length still holds.
    await store('createDb', { vectorDimensions: 3 })
    expect(knowledge.log.warn).toHaveBeenCalledWith('Vector dimension mismatch: existing=2 requested=3')
    await compose(knowledge, 'a', [['cat', [1, 0]]])
    // The refused vector is meant for a chunk that already has one, so the search afterwards also
    // shows that the old vector is still there.
    await expect(store('insertVector', { vector: { chunkId: 'a-0', vector: new Float32Array(3) } })).rejects.toThrow(/dimension/i)
    expect(await find('semantic', '')).toEqual(['a-0'])
  })

  it('lies nowhere but in its workspace\'s folder', async () => {
    await expect(store('createDb', { vectorDimensions: 2, workspaceSlug: '..' })).rejects.toThrow('cannot be the name of a file')
    await expect(store('createDb', { vectorDimensions: 2, knowledgeStackId: '../../data/x' })).rejects.toThrow('cannot be the name of a file')
    // This goes through `call` because `store` would fill in the workspace by itself.
    await expect(knowledge.call('knowledgeStackV2SqliteVec:search', { knowledgeStackId: 'unknown', searchType: 'keyword', matchCount: 1 })).rejects.toThrow('workspaceSlug is required')
    // The names must be checked before any folder is made; otherwise a refused call would leave
    // `data.ks` behind.
    expect(existsSync(join(knowledge.userDataPath, 'data.ks'))).toBe(false)
  })
})

describe('search', () => {
  // Each row holds a title, a query and the ids expected in sorted order. What a user types is
  // text and not query syntax: "OR" must be found as a word, which leaves 'a-1' alone, and the
  // minus in "beta - alpha" must not exclude 'a-0' and 'a-1', which hold both words.
  it.each([
    ['all words, in any order', 'beta alpha', ['a-0', 'a-1']],
    ['an operator as a word', 'alpha OR beta', ['a-1']],
    ['a word in quotes', '"alpha" gamma', ['a-2']],
    ['words with a hyphen beside each other', 'alpha-gamma', ['a-2']],
    ['the rare words of a question', 'Where is the gamma?', ['a-2']],
    ['words beside a sign', 'beta - alpha', ['a-0', 'a-1']],
    ['words without their vowel signs', 'أخيرا', ['a-3']],
    ['words with them', 'שָׁלוֹם', ['a-3']],
    ['a Hebrew word behind a hyphen', 'ספר', ['a-3']],
    ['a name in another case', 'Договір з Шевченком', ['a-2']],
    ['a name with an ending behind an apostrophe', 'Gamma’nın yeri', ['a-2']],
    ['no letter behind an apostrophe as a word', 'I can’t find gamma', ['a-2']],
    ['a part by the last letter of its number', 'the QX20T’s range', ['a-0']],
    ['nothing by signs alone', '--- *', []],
    ['nothing by blanks', '  ', []],
  ])('finds %s', async (_, query, expected) => {
    // The second text is a trap for "QX20T": it has a lone T and the number QX20A, so a query cut
    // into looser parts could match it as well. The third has "alpha" without "beta" and must stay
    // out of the results for both words.
    await compose(knowledge, 'a', [['alpha beta QX20T', [1, 0]], ['alpha or beta: T, QX20A', [0, 1]], ['alpha gamma: Шевченко', [-1, 0]], ['وصلت أخيرًا שלום בית־ספר', [0, -1]]])
    expect((await find('keyword', query)).sort()).toEqual(expected)
  })

  // Words must be found although nothing separates them from their neighbours, as with 6379
  // between Japanese signs. Width must not matter either: the query in half-width katakana finds
  // the full-width text. The Thai word that stands in no text must find nothing, rather than match
  // by single letters.
  it.each([
    ['出发', ['a-0']],
    ['渡轮 noon', ['a-0']],
    ['フェリー', ['a-1']],
    ['ＪＲの', ['a-1']],
    ['서울', ['a-2']],
    ['フェリーはどこですか', ['a-1']],
    ['เรือ', []],
    ['QX300', ['a-3']],
    ['6379', ['a-3']],
    ['JR ﾌｪﾘｰ', ['a-1']],
    ['100บาท', ['a-2']],
  ])('finds "%s" inside a sentence without blanks', async (query, expected) => {
    await compose(knowledge, 'a', [['渡轮九点出发。 noon', [1, 0]], ['ＪＲのフェリーは九時に出発します。', [0, 1]], ['서울에서 출발합니다 ราคา100บาท', [-1, 0]], ['サーバーQX300と6379番', [0, -1]]])
    expect(await find('keyword', query)).toEqual(expected)
  })

  it.each(['keyword', 'semantic', 'hybrid'] as const)('gives the places of copies to other texts, by a search of the kind "%s"', async (searchType) => {
    // `copy` equals `lease` in text and file size, `scan` has the same text but another size, and
    // `other` has the same size but another text. Thus text and size must both agree before an
    // item counts as a copy.
    const leases = { lease: ['Lease of Ann', 12], copy: ['Lease of Ann', 12], scan: ['Lease of Ann', 99], other: ['Lease of Bob', 12] } as const
    for (const [id, [text, fileSize]] of Object.entries(leases))
      await compose(knowledge, id, [[text, [1, 0]]], { metadata: { fileSize } })
    // Four chunks compete for three places. If `copy` took one beside `lease`, either `scan` or
    // `other` would drop out. Which of the two equal items is shown is left open.
    expect(await find(searchType, 'lease', { matchCount: 3 })).toEqual(expect.arrayContaining(['scan-0', 'other-0']))
  })

  // Each row has a file name, the texts of consecutive chunks, and the `head` expected for the
  // second one. In the list, the column names are taken from the line "No;Name;Cost;Price;Stock"
  // and not from the title line above it. At the meeting, the second chunk begins in the middle of
  // Ann's second turn, so the last speaker line before it is used. Where a chunk opens with its
  // own speaker, or where times and colons belong to devices or recipes, there must be no head.
  it.each([
    ['the columns of a list', 'list.csv', ['Prices;until;July;;\nNo;Name;Cost;Price;Stock\n1;Lamp;9.50;20.00;4\n2;Desk;90.00;150.00;1\n', '3;Wool blanket;131.36;358.00;5'], 'No;Name;Cost;Price;Stock\n…'],
    ['the columns on a page', 'sheet.pdf', ['Amplifier\n                 at 25 °C (1)\nParameter        Min   Typ (2)  Max\nGain             10    20       30\n', 'Offset           1     2        3\nSupply current   60    100      120\nNoise            4     5        6\n'], '                 at 25 °C (1)\nParameter        Min   Typ (2)  Max\n…'],
    ['no columns of another table on the page', 'sheet.pdf', ['Parameter        Min   Max   Unit\nGain             10    30    dB\n', 'Thermal          50    90    110\nto the board     60    100   120\nto the case      4     5     6\n'], undefined],
    ['who speaks at a meeting', 'meeting.txt', ['Ann Lee   59:58\nShall we sail?\nBob   1:00:02\nNo.\nAnn Lee   1:00:09\nThe wind is fine,\n', 'and so is the sea.\nBob   1:02:00\nNo.'], 'Ann Lee   1:00:09 …'],
    ['who speaks in subtitles', 'film.srt', ['1\n00:00:01,000 --> 00:00:02,500\nAnn: Shall we sail?\n\n2\n00:00:03,000 --> 00:00:04,000\nAnn: The wind is fine,\n\n3\n00:00:05,000 --> 00:00:06,000\n', 'and so is the sea.'], 'Ann: …'],
    ['nobody where a name comes first', 'meeting.txt', ['Ann   0:58\nShall we sail?\nBob   1:02\nNo.\n', 'Ann   1:09\nThe wind is fine.\nBob   1:15\nNo.'], undefined],
    ['nobody in a list of devices', 'hosts.txt', ['hardware ethernet 00:10:DC:27:6C:15;\nfixed-address 192.168.1.5;\nhardware ethernet 00:10:dc:27:6c:16;\nfixed-address 192.168.1.6;\n', 'The server sends the file.'], undefined],
    ['nobody in recipes', 'soups.txt', ['Pea soup\nPrep 0:20\nCook 0:45\nPeel the peas.\nBean soup\nPrep 0:20\nCook 0:45\n', 'Peel the beans.'], undefined],
  ])('names what stands far above a passage: %s', async (_, fileName, texts, head) => {
    await compose(knowledge, 'a', texts.map(text => [text, [1, 0]]), { metadata: { fileName }, isOnePage: true })
    const found = await store('search', { searchType: 'semantic', queryEmbedding: Float32Array.from([1, 0]), matchCount: 2 })
    // Both chunks have the same vector, so their order is open; a map compares them by id. The
    // first chunk has nothing above it and therefore no head.
    expect(new Map(found.map(({ chunkId, head }) => [chunkId, head]))).toEqual(new Map([['a-0', undefined], ['a-1', head]]))
  })

  it('ranks by meaning, and by both in one list', async () => {
    // The vectors differ in length on purpose: [0.9, 0] and [0.5, 0] point the same way as the
    // query, so a measure of the angle alone would score both as 1, while 0.9 and 0.5 are expected
    // here.
    await compose(knowledge, 'a', [['ferry', [0.9, 0]], ['lighthouse keeper', [0, 1]], ['ferry at noon, or never', [1, 0]], ['sand', [0.5, 0]]])
    const near = await store('search', { searchType: 'semantic', queryEmbedding: Float32Array.from([1, 0]), matchCount: 3 })
    // Vectors are kept as 32-bit floats, in which 0.9 isn't exact, hence the rounding.
    expect(near.map(({ chunkId, score }) => [chunkId, +score.toFixed(3)])).toEqual([['a-2', 1], ['a-0', 0.9], ['a-3', 0.5]])
    // A chunk gets 1 / (60 + place) from each list it is in, and the sum is its score: 1/61 + 1/64
    // is about 0.032, against 0.016 for 1/61 alone. The fourth place counts although two results
    // are asked for, so the lists that are merged must reach further than `matchCount`.
    const both = await store('search', { searchType: 'hybrid', queryText: 'lighthouse', queryEmbedding: Float32Array.from([1, 0]), matchCount: 2 })
    // The chunk on the keeper is first by words and fourth by meaning, which beats the first by meaning alone.
    expect(both.map(({ chunkId, score }) => [chunkId, score])).toEqual([['a-1', 1 / 61 + 1 / 64], ['a-2', 1 / 61]])
    expect((await find('hybrid', 'Where is the lighthouse?'))[0]).toBe('a-1')
  })

  // The last column holds the `similarity` of 'a-0' and 'a-1'. By meaning, 'a-0' gets 0.8, and
  // 'a-1', which points away from the query, gets 0 rather than a negative number. With an
  // `ordinaryLikeness` of 0.6, the rest is stretched over what remains: (0.8 - 0.6) / (1 - 0.6) =
  // 0.5. Where the words fit better than the meaning, their value is used, so "DUNÈ" lifts 'a-1'
  // to 1.
  it.each<[string, string, { searchType?: 'keyword', ordinaryLikeness?: number }, (number | undefined)[]]>([
    ['as its meaning does', 'boat', {}, [0.8, 0]],
    ['without what the model finds alike in all texts', 'boat', { ordinaryLikeness: 0.6 }, [0.5, 0]],
    ['as its words do, where they fit better', 'DUNÈ', {}, [0.8, 1]],
    ['by the words that tell most', 'Is dune it?', { searchType: 'keyword' }, [undefined, 16 / 24]],
  ])('says how well a text fits, whatever else was found: %s', async (_, queryText, request, expected) => {
    await compose(knowledge, 'a', [['ferry', [0.8, 0.6]], ['a dune', [-1, 0]]])
    const found = new Map((await store('search', { searchType: 'hybrid', queryText, queryEmbedding: request.searchType ? undefined : Float32Array.from([1, 0]), matchCount: 5, ...request })).map(({ chunkId, similarity }) => [chunkId, similarity]))
    // A chunk that wasn't found must stay `undefined`, which `closeTo` can't express, so that case
    // is kept apart.
    expect(['a-0', 'a-1'].map(id => found.get(id))).toEqual(expected.map(similarity => similarity === undefined ? undefined : expect.closeTo(similarity)))
  })

  it('does not take common words for a sign that a text fits', async () => {
    // A thousand texts with "where", "does", "the" and "leave" make these words common, while
    // "ferry" is in one text of 1001. How much a word tells depends on these counts, so a handful
    // of texts wouldn't show the difference.
    const common = Array.from({ length: 1000 }, (_, index): [string, [number, number]] => [`where does the path ${index} leave`, [0, 1]])
    await compose(knowledge, 'a', [['The ferry lies here.', [0, 1]], ...common])
    const ask = async (queryText: string) => (await store('search', { searchType: 'keyword', queryText, matchCount: 1 }))[0]!.similarity
    expect(await ask('Where does the ferry leave?')).toBeGreaterThan(0.7)
    // No text has "train", so the best match shares just the common words. It is still returned,
    // but with a similarity near zero.
    expect(await ask('Where does the train leave?')).toBeLessThan(0.1)
  })

  it('puts several words of a Chinese question before a single rare one', async () => {
    // The first four texts share 的职业是 with the question, while 'a-4' shares just 什么, which is in
    // no other text and so is the rarest match. The fifteen short pages enlarge the collection, so
    // that rarity has weight at all. A ranking that let one rare pair of signs outweigh several
    // others would put 'a-4' first.
    const texts = ['他的职业是演员', '她的职业是教师', '我的职业是医生', '你的职业是作家', '什么都没有', ...Array.from({ length: 15 }, (_, index) => `第${index}页`)]
    await compose(knowledge, 'a', texts.map(text => [text, [1, 0]]))
    expect((await find('keyword', '谁的职业是什么？'))[0]).not.toBe('a-4')
  })

  it('gives half of the places to texts with rare words of the question, and none to those that share an "in"', async () => {
    // The boats point away from the query vector and the ferries towards it, so by meaning alone
    // the ferries would fill all eight places. Any boat in the results has come in by its words.
    const boats = Array.from({ length: 8 }, (_, index): [string, [number, number]] => [`boat in port ${index}`, [-1, index / 10]])
    const ferries = Array.from({ length: 8 }, (_, index): [string, [number, number]] => [`ferry ${index}`, [1, index / 10]])
    await compose(knowledge, 'a', [...boats, ...ferries])
    // The boats were composed first and are 'a-0' to 'a-7'; cutting off "a-" leaves the number to
    // compare.
    const countBoats = async (question: string) => (await find('hybrid', question, { matchCount: 8 })).filter(id => Number(id.slice(2)) < 8).length
    expect(await countBoats('When does the boat leave?')).toBe(4)
    // The rare word must count as much at the end of a long message as in a short question, though
    // the polite sentences bring many words that no text has.
    expect(await countBoats(`Thank you for the pleasant lunch last week. ${'Please remember that our office stays closed on Friday, because electricians replace all lamps. '.repeat(2)}When does the boat leave?`)).toBe(4)
    // "in" is the one word that this question shares with the boats. They all have it, so it must
    // not win them a place.
    expect(await countBoats('Wann legt die Fähre in Friedrichshafen ab?')).toBe(0)
    // Signs between the words may differ.
    expect(await countBoats('port_3')).toBe(1)
  })

  it('also looks into the file that a question names, whatever is nearer in others', async () => {
    // The nine texts of 'boeing' have likeness 1 and could fill all five places. The text of
    // 'nike' has 0.5 and doesn't mention the name, so its file name is what must bring it in.
    const inventories = (count: number, likeness: number) => Array.from({ length: count }, (_, index): [string, [number, number]] => [`Inventories ${index}`, [likeness, index / 100]])
    await compose(knowledge, 'boeing', inventories(9, 1), { metadata: { fileName: 'Boeing.pdf' } })
    await compose(knowledge, 'nike', inventories(1, 0.5), { metadata: { fileName: 'Nike.pdf' } })
    expect(await find('hybrid', 'What are the inventories of Nike?', { matchCount: 5 })).toContain('nike-0')
  })

  it('finds the one chunk with a number beside those that share more words with the question', async () => {
    // The question shares "how", "high", "is", "the" and "of" with the three towers, but with the
    // account text just "account" and the number. That text is also made long by forty repeated
    // rents, which weakens a ranking by words. All four point away from the query, and 37 nearer
    // texts compete for the ten places.
    const others = Array.from({ length: 40 }, (_, index): [string, [number, number]] => index < 3 ? [`How high is the tower of town ${index}`, [-1, 0]] : ['sand', [1, 0]])
    await compose(knowledge, 'a', [[`account 101234 ${'rent 390.73 '.repeat(40)}`, [-1, 0]], ...others])
    expect(await find('hybrid', 'How high is the balance of account 101234?', { matchCount: 10 })).toEqual(expect.arrayContaining(['a-0', 'a-1', 'a-2', 'a-3']))
  })

  it('finds what is farther away than all that is left out, which stays so when it is composed anew', async () => {
    // The hundred old pages are nearer than the new one and more than the fifty results `find`
    // asks for. If ignored documents were removed after the nearest had been picked, nothing would
    // be left, so they must be passed over during the search.
    await compose(knowledge, 'old', Array.from({ length: 100 }, (_, page) => [`old page ${page}`, [1, 0]]))
    await compose(knowledge, 'new', [['new page', [0.5, 0.5]]])
    await store('updateDocumentIgnored', { itemId: 'old', ignored: true })
    expect(await find('semantic', '')).toEqual(['new-0'])
    // Replacing a document keeps its ignored mark. Otherwise the old page would come back here, as
    // it is nearer and shares the same word.
    await store('replaceDocument', { document: { itemId: 'old', documentType: 'file' }, chunks: [{ chunkText: 'old page', chunkOrder: 0, vector: Float32Array.from([1, 0]) }] })
    expect(await find('hybrid', 'page')).toEqual(['new-0'])
  })

  it('passes over documents that are left out, and over other stacks in the file', async () => {
    await compose(knowledge, 'a', [['ferry', [1, 0]]])
    await compose(knowledge, 'b', [['ferry', [1, 0.1]]])
    await store('updateDocumentIgnored', { itemId: 'a', ignored: true })
    for (const searchType of ['keyword', 'semantic', 'hybrid'] as const)
      expect(await find(searchType, 'ferry'), searchType).toEqual(['b-0'])
    // This renames the stack in the rows but not the file, so the file of 's' now holds rows of
    // 'other'. A search for 's' must go by the stack id of the rows and find nothing but what is
    // composed afterwards.
    await store('updateKnowledgeStackIdReferences', { oldKnowledgeStackId: 's', newKnowledgeStackId: 'other' })
    await compose(knowledge, 'c', [['ferry', [0, 1]]])
    for (const searchType of ['keyword', 'semantic', 'hybrid'] as const)
      expect(await find(searchType, 'ferry'), searchType).toEqual(['c-0'])
  })
})

it('writes the vectors anew when most of them are gone, also while the store is in use', async () => {
  // Counts the blocks in which sqlite-vec keeps its vectors, 1024 to a block by default. It opens
  // a connection of its own beside the store's and closes it, so as not to hold the file while the
  // vectors are rewritten.
  const blocks = () => {
    const db = new DatabaseSync(fileOf())
    const { count } = db.prepare('SELECT count(*) AS count FROM knowledgeStackVectors_chunks').get()!
    db.close()
    return count
  }
  const items = ['a', 'b', 'c']
  for (const item of items)
    await compose(knowledge, item, Array.from({ length: 1024 }, (_, page) => [`page ${page}`, [1, page]]))
  // Removes chunks 1 to 1023 of each item. Three vectors remain, one in each block, and deleting
  // alone gives no block back: the count is still 3. The following `createDb` gathers them into
  // one.
  await store('batchDeleteChunksByChunkIds', { chunkIds: items.flatMap(item => Array.from({ length: 1023 }, (_, page) => `${item}-${page + 1}`)) })
  expect(blocks()).toBe(3)
  await store('createDb', { vectorDimensions: 2 })
  expect(blocks()).toBe(1)
  expect((await find('semantic', '')).sort()).toEqual(['a-0', 'b-0', 'c-0'])
  // Writing must still work after the rewrite, with the same client and without reopening the
  // file.
  await compose(knowledge, 'd', [['ferry', [1, 0]]])
  expect((await find('semantic', '')).sort()).toEqual(['a-0', 'b-0', 'c-0', 'd-0'])
})

describe('documents and chunks', () => {
  it('keep their identity and what the user has set when they are composed again', async () => {
    // The blanks around the item id are dropped: the later calls find the document as 'a'.
    const id = await compose(knowledge, ' a ', [['one', [1, 0]]], { metadata: { fileName: 'old.txt' } })
    await store('updateDocumentIgnored', { itemId: 'a', ignored: true })
    // A second upsert returns the same id and takes over the new metadata, but the document type
    // stays 'file' and the ignored mark stays set.
    expect(await store('upsertDocument', { document: { itemId: 'a', documentType: 'note', documentMetadata: { fileName: 'new.txt' } } })).toBe(id)
    expect(await store('findDocumentByItemId', { itemId: 'a' })).toMatchObject({ id, documentType: 'file', ignored: 1, documentMetadata: { fileName: 'new.txt' } })
    // An unknown item is absent from the map, so a caller must expect a missing key.
    expect(await store('getDocumentInfoByItemIds', { itemIds: ['a', 'b'] })).toEqual(new Map([['a', { documentId: id, ignored: true }]]))
  })

  it('are stored whole or not at all', async () => {
    const documentId = await compose(knowledge, 'a', [['one', [1, 0]]])
    // The second chunk collides with 'a-0', which already has `chunkOrder` 0. The first one is
    // valid by itself, so it shows whether the whole batch is undone.
    const chunks = [{ chunkText: 'two', chunkOrder: 1 }, { chunkText: 'three', chunkOrder: 0 }]
    await expect(store('batchInsertChunks', { documentId, chunks })).rejects.toThrow('UNIQUE')
    await expect(store('batchInsertChunks', { documentId, chunks: [{ chunkText: 'two', chunkOrder: 1, vector: new Float32Array(3) }] })).rejects.toThrow(/dimension/i)
    // Replacing fails on the new chunk's vector. The old chunk must survive that, so its removal
    // has to be part of the same transaction.
    await expect(store('replaceDocument', { document: { itemId: 'a', documentType: 'file' }, chunks: [{ chunkText: 'two', chunkOrder: 0, vector: new Float32Array(3) }] })).rejects.toThrow(/dimension/i)
    await expect(store('batchInsertVectors', { vectors: [{ chunkId: 'a-0', vector: Float32Array.from([0, 5]) }, { chunkId: 'a-0', vector: new Float32Array(1) }] })).rejects.toThrow()
    expect(await store('getChunkCountForItemId', { itemId: 'a' })).toBe(1)
    expect(await find('keyword', 'two')).toEqual([])
    // The failed batch had a valid [0, 5] for 'a-0' before the bad vector. Had it been kept, the
    // score would be 0; 1 shows that [1, 0] is still stored.
    expect((await store('search', { searchType: 'semantic', queryEmbedding: Float32Array.from([1, 0]), matchCount: 5 }))[0]!.score).toBe(1)
  })

  // The deletions are wrapped in functions because `store` isn't set yet when this table is built.
  // The 40,000 made-up ids exceed SQLite's default limit of 32,766 variables in a statement, and
  // 'a' comes last, so it is deleted only if the later portions run too. An unknown chunk id like
  // 'x' is passed over. Page numbers start at 1: from page 2 on, 'a-0' remains.
  it.each([
    ['one chunk', () => store('deleteChunk', { chunkId: 'a-1' }), ['a-0', 'a-2', 'b-0']],
    ['an item', () => store('deleteChunksByItemId', { itemId: 'a' }), ['b-0']],
    ['an item from a page on', () => store('deleteChunksByItemIdFromPage', { itemId: 'a', pageNumber: 2 }), ['a-0', 'b-0']],
    ['more items than a statement may name', () => store('batchDeleteChunksByItemIds', { itemIds: [...Array.from({ length: 40_000 }, String), 'a'] }), ['b-0']],
    ['listed chunks', () => store('batchDeleteChunksByChunkIds', { chunkIds: ['a-0', 'a-2', 'x'] }), ['a-1', 'b-0']],
    ['a whole stack', () => store('deleteKnowledgeStackData', {}), []],
  ])('leave nothing behind when one deletes %s', async (_, remove, left) => {
    // The likeness falls from 1 to 0.7 in the order of the ids, so the unsorted result of the
    // semantic search can be compared with `left` directly.
    await compose(knowledge, 'a', [['ferry one', [1, 0]], ['ferry two', [0.9, 0]], ['ferry three', [0.8, 0]]])
    await compose(knowledge, 'b', [['ferry four', [0.7, 0]]])
    await remove()
    expect((await find('keyword', 'ferry')).sort()).toEqual(left)
    expect(await find('semantic', '')).toEqual(left)
    // New rows may get the numbers of deleted ones, whose vectors must be gone.
    await compose(knowledge, 'c', [['ferry five', [2, 0]]])
    expect((await find('semantic', '')).sort()).toEqual([...left, 'c-0'])
  })
})

describe('what is known of a stack', () => {
  it('joins an item\'s chunks, page by page, and counts what was scrubbed', async () => {
    await compose(knowledge, 'a', [['one', [1, 0]], ['two', [1, 0]], ['three', [1, 0]]], { metadata: { fileName: 'b.txt', filePath: '/b.txt' } })
    await store('updateScrubbedChunk', { chunkId: 'a-0', scrubbedChunk: '' })
    await store('updateScrubbedChunk', { chunkId: 'a-1', scrubbedChunk: 'x' })
    // `pageOffset` counts chunks and not pages: an offset of 1 skips "one" and gives the next two.
    expect((await store('getChunksWithOverlapInfoPaginated', { itemId: 'a', pageSize: 2, pageOffset: 1 })).map(({ chunkText }) => chunkText)).toEqual(['two', 'three'])
    // The original size is the sum of the text lengths, 3 + 3 + 5 = 11. A chunk without a scrubbed
    // text, like "three", enters the scrubbed size with its full length.
    expect(await store('getChunkStatsForFile', { itemId: 'a' })).toEqual({ totalChunks: 3, scrubbedChunks: 2, totalOriginalSize: 11, totalScrubbedSize: 6 })
    expect(await store('getPiiAnalytics', {})).toEqual({ totalChunks: 3, scrubbedChunks: 1, unscrubbedChunks: 2, totalOriginalSize: 11, totalScrubbedSize: 9, scrubCoveragePercentage: 33.33 })
    expect(await store('getStitchableItems', {})).toEqual([{ itemId: 'a', itemName: 'b.txt', itemPath: '/b.txt', itemType: 'file', mimeType: 'text/plain', chunkCount: 3 }])
    expect(await store('getUniqueDocumentInfoFromChunkIds', { chunkIds: ['a-0', 'a-2'] })).toEqual([{ itemId: 'a', documentType: 'file', metadata: { fileName: 'b.txt', filePath: '/b.txt' } }])
  })

  it('adds up the notes of its documents', async () => {
    // A store that exists but has no documents gives null, not a set of zeros.
    expect(await store('createDb', { vectorDimensions: 2 }).then(() => store('getKnowledgeStackAnalytics', {}))).toBeNull()
    await compose(knowledge, 'a', [])
    await compose(knowledge, 'b', [])
    await store('updateDocumentAnalytics', { itemId: 'a', analytics: { counts: { words: 300, totalChunks: 2 }, timings: { processingMs: 1.4 } } })
    await store('updateDocumentAnalytics', { itemId: 'b', analytics: { counts: { words: 151, totalChunks: 1 }, timings: { processingMs: 1.4 } } })
    // Times are added before they are rounded: 1.4 + 1.4 = 2.8 gives 3, while rounding each one
    // first would give 2.
    expect(await store('getKnowledgeStackAnalytics', {})).toMatchObject({ wordCount: 451, readingTimeMinutes: 3, timings: { totalMs: 3 }, breakdown: { files: { count: 2, totalChunks: 3 } } })
    await expect(store('updateDocumentAnalytics', { itemId: 'x', analytics: {} })).rejects.toThrow('Document not found: knowledgeStackId=s, itemId=x')
  })
})

describe('the file of a store', () => {
  it('survives a killed process, and its copy has all of it', async () => {
    // A separate process is needed, since a store can be killed in the middle of its work only
    // together with the process that holds it. It writes into the same folder of user data, and
    // its first output is the signal to kill it.
    const child = spawn(process.execPath, [join(import.meta.dirname, 'knowledgeProcess.ts'), knowledge.userDataPath], { stdio: ['ignore', 'pipe', 'inherit'] })
    await once(child.stdout, 'data')
    child.kill('SIGKILL')
    // The process must have ended before its files are looked at and copied.
    await once(child, 'close')
    // The log beside the file shows that the store wasn't closed properly. Rows may still lie
    // there alone, so copying just the main file could lose them.
    expect(existsSync(`${fileOf()}-wal`)).toBe(true)
    expect(await knowledge.call('knowledgeStackV2SqliteVec:copyDatabase', { sourceKnowledgeStackId: 's', targetKnowledgeStackId: 't', workspaceSlug: 'w' })).toMatchObject({ success: true })
    // The copied rows still carry the stack id 's'. Here `knowledgeStackId` picks the file and the
    // other two ids say what to change in its rows; without this step, the calls below would find
    // nothing under 't'.
    await store('updateKnowledgeStackIdReferences', { knowledgeStackId: 't', oldKnowledgeStackId: 's', newKnowledgeStackId: 't' })
    expect(await store('getChunkCountForItemId', { knowledgeStackId: 't', itemId: 'a' })).toBe(200)
    // `find` asks for 50 of the 200 chunks, but a search gives no more than 30 here.
    expect(await find('semantic', '', { knowledgeStackId: 't' })).toHaveLength(30)
  })

  it('is not kept as a copy that the end of the program has cut off', async () => {
    mkdirSync(join(fileOf(), '..'), { recursive: true })
    // Names that go on after ".db" with ".part" or ".arriving" are unfinished copies, also with
    // "-wal" behind them. 'my.part.db' has ".part" inside its own name and is a store to be kept,
    // so a search for the bare word would delete too much.
    for (const name of ['s.db.part', 's.db.arriving', 's.db.arriving-wal', 'my.part.db'])
      writeFileSync(join(fileOf(), '..', name), '')
    await store('closeDb', {})
    expect(readdirSync(join(fileOf(), '..'))).toEqual(['my.part.db'])
  })

  it('keeps no word of what was deleted', async () => {
    await compose(knowledge, 'a', [['Applicant Brimblesworth', [1, 0]], ['ferry', [0, 1]]])
    await compose(knowledge, 'b', [['harbour', [1, 0]]])
    await store('deleteChunksByItemId', { itemId: 'a' })
    // The client is stopped before the raw file is read, because changes can otherwise still be in
    // the log beside it.
    await knowledge.stop()
    // Latin-1 turns each byte into one character, so a binary file can be searched as text. Case
    // is ignored because the index may hold the word in another case than the chunk. Both the rows
    // and the index have to be wiped, not just marked as free.
    expect(readFileSync(fileOf(), 'latin1')).not.toMatch(/brimblesworth/i)
  })

  it('leaves nothing to the next store of its name', async () => {
    await compose(knowledge, 'a', [['old', [1, 0]]])
    await store('deleteDatabase', {})
    // A length of 3 is accepted without a clash with the former 2, so the old length is gone along
    // with the rows.
    await store('createDb', { vectorDimensions: 3 })
    expect(await store('getKnowledgeStackDocuments', {})).toEqual([])
    // A missing source is reported in the result; the call doesn't reject, so callers must look at
    // `error`.
    expect(await knowledge.call('knowledgeStackV2SqliteVec:copyDatabase', { sourceKnowledgeStackId: 'x', targetKnowledgeStackId: 't', workspaceSlug: 'w' }))
      .toEqual({ error: 'DB_NOT_FOUND', message: 'Source sqlite-vec database not found' })
  })

  it('belongs to one workspace, follows its new name and goes with it', async () => {
    await knowledge.call('workspaceStorage:dirCreate', { path: 'workspaces/w' })
    await compose(knowledge, 'a', [['ferry', [1, 0]]])
    // The same stack id in two workspaces means two files. Emptying the one in 'other' must leave
    // the rows in 'w' alone.
    await compose(knowledge, 'b', [['ferry', [1, 0]]], { workspaceSlug: 'other' })
    await store('deleteKnowledgeStackData', { workspaceSlug: 'other' })
    await compose(knowledge, 'a', [['ferry', [1, 0]]], { stack: 't' })
    // The workspace's own database now lists a stack that has no store file. Its cached sources
    // can thus be found through this list and not through a store.
    for (const sql of ['CREATE TABLE knowledgeStacks (id)', `INSERT INTO knowledgeStacks VALUES ('never-composed')`])
      await knowledge.call('workspaceStorage:dbQuery', { dbPath: 'workspaces/w/vorn.cloud.db', sql } as never)
    const copyOf = async (knowledgeStackId: string, workspaceSlug = 'w') => (await knowledge.call('knowledgeStackV2:writeCachedFile', { knowledgeStackId, workspaceSlug, fileId: 'a', fileName: 'page.md', content: 'ferry' }) as { storagePath: string }).storagePath
    // One copy belongs to a stack with a store file that isn't in the list, the other to a listed
    // stack without such a file.
    const copies = [await copyOf('t'), await copyOf('never-composed')]
    await knowledge.call('workspaceStorage:pathMove', { sourcePath: 'workspaces/w', destinationPath: 'workspaces/renamed' })
    expect(await find('keyword', 'ferry', { workspaceSlug: 'renamed' })).toEqual(['a-0'])
    // Renaming the workspace leaves the cached files at their paths, so paths handed out earlier
    // stay valid.
    expect(copies.filter(existsSync)).toEqual(copies)
    // This stack is neither listed nor composed, and yet its copy must go with the workspace like
    // the other two.
    copies.push(await copyOf('never-saved', 'renamed'))
    await knowledge.call('workspaceStorage:fileDelete', { path: 'workspaces/renamed', recursive: true })
    expect(existsSync(fileOf('s', 'renamed'))).toBe(false)
    expect(copies.filter(existsSync)).toEqual([])
    // Deleting the data of a stack empties its store but leaves the file, and deleting one
    // workspace doesn't reach into another.
    expect(existsSync(fileOf('s', 'other'))).toBe(true)
  })

  it('leaves the copies of its sources to another workspace that has the same stack', async () => {
    const { storagePath } = await knowledge.call('knowledgeStackV2:writeCachedFile', { knowledgeStackId: 's', workspaceSlug: 'w', fileId: 'a', fileName: 'page.md', content: 'ferry' }) as { storagePath: string }
    const ask = (workspace: string, sql: string) => knowledge.call('workspaceStorage:dbQuery', { dbPath: `workspaces/${workspace}/vorn.cloud.db`, sql } as never)
    // Both workspaces list stack 's', as after restoring a backup beside the original. The cached
    // file is shared between them and may go only when no list names the stack any more.
    for (const workspace of ['original', 'restored']) {
      await knowledge.call('workspaceStorage:dirCreate', { path: `workspaces/${workspace}` })
      await ask(workspace, 'CREATE TABLE knowledgeStacks (id)')
      await ask(workspace, `INSERT INTO knowledgeStacks VALUES ('s')`)
    }
    const forget = () => knowledge.call('knowledgeStackV2:forgetStack', { knowledgeStackId: 's', workspaceSlug: 'w' })
    // The elements of an array are evaluated from left to right, so the file is checked after the
    // call has finished. The call reports success even though it keeps the file; the result alone
    // doesn't tell whether it is gone.
    expect([await knowledge.call('knowledgeStackV2:deleteCachedFile', { storagePath }), existsSync(storagePath)]).toEqual([{ success: true }, true])
    await ask('original', 'DELETE FROM knowledgeStacks')
    expect([await forget(), existsSync(storagePath)]).toEqual([{ success: true }, true])
    await ask('restored', 'DELETE FROM knowledgeStacks')
    expect([await forget(), existsSync(storagePath)]).toEqual([{ success: true }, false])
  })

  it('gets a new index where an older version has taken whole sentences for words, and words in the spelling of the text', async () => {
    await compose(knowledge, 'a', Array.from({ length: 150 }, (_, page) => [`新型QX${page}は来月 Łódź`, [1, page]]))
    await knowledge.stop()
    const db = new DatabaseSync(fileOf())
    // Puts the unprepared chunk text into the index and sets its marker to an older value. In that
    // state "QX149" is joined to the Japanese signs around it and can't be found as a word.
    db.exec(`
      UPDATE knowledgeStackChunksFts SET chunkText = (SELECT chunkText FROM knowledgeStackChunks chunk WHERE chunk.rowid = knowledgeStackChunksFts.rowid);
      UPDATE knowledgeStackMeta SET value = 'oneWidth' WHERE key = 'indexText'`)
    db.close()
    knowledge = openKnowledge({ userDataPath: knowledge.userDataPath })
    store = knowledge.store
    // The order of these searches matters. The first is still answered from the old index and
    // finds nothing; the new one is made after that, and the last search finds the chunk.
    expect(await find('keyword', 'QX149')).toEqual([])
    expect(await find('keyword', 'Łódź')).toHaveLength(30)
    expect(await find('keyword', 'QX149')).toEqual(['a-149'])
  })

  it('may come from another program, whose rows have numbers of their own and unreadable metadata', async () => {
    mkdirSync(join(fileOf(), '..'), { recursive: true })
    await compose(knowledge, 'a', [['ferry one', [1, 0]], ['ferry two', [0.9, 0]]], { metadata: { fileName: 'ferries.csv' } })
    await knowledge.stop()
    // The extension has to be loaded because the SQL below writes to the vector table, which
    // SQLite can't open without it.
    const db = new DatabaseSync(fileOf(), { allowExtension: true })
    db.loadExtension(getLoadablePath())
    // Gives vectors and index rows numbers that don't match those of the chunks: `3 - rowid` swaps
    // 1 and 2, and the vectors are swapped likewise. The third vector belongs to a chunk that
    // doesn't exist. The metadata is plain text instead of JSON, and version 0 marks the file as
    // not yet prepared by this store.
    db.exec(`
      PRAGMA user_version = 0;
      DELETE FROM knowledgeStackVectors; DELETE FROM knowledgeStackChunksFts;
      INSERT INTO knowledgeStackVectors (rowid, embedding, chunkId, knowledgeStackId) VALUES (1, '[0.9,0]', 'a-1', 's'), (2, '[1,0]', 'a-0', 's'), (3, '[1,0]', 'gone', 's');
      INSERT INTO knowledgeStackChunksFts (rowid, chunkText, chunkId, documentId, knowledgeStackId) SELECT 3 - rowid, chunkText, id, documentId, 's' FROM knowledgeStackChunks;
      UPDATE knowledgeStackChunks SET metadata = 'page 1';
    `)
    db.close()
    knowledge = openKnowledge({ userDataPath: knowledge.userDataPath })
    store = knowledge.store
    // Joining by row number would give the two chunks in reverse, as row 1 holds the vector of
    // 'a-1'. They must be matched by `chunkId`, and the vector without a chunk must not appear.
    expect(await find('semantic', '')).toEqual(['a-0', 'a-1'])
    // The deletion has to hit the right rows as well: by row number it would remove the vector and
    // the words of 'a-1' and leave those of 'a-0'.
    await store('deleteChunk', { chunkId: 'a-0' })
    expect(await find('semantic', '')).toEqual(['a-1'])
    expect(await find('keyword', 'ferry')).toEqual(['a-1'])
  })
})
