/*
 * Runs the migrations of conversations and providers on an old database that each test fills by
 * hand, then compares the workspace database and the outcome with what should have come of it.
 * Both databases are opened afresh before each test. Rows must be added before `migrate` is
 * called, as it reads the old database there and then. The test of a damaged page calls
 * `readOldDatabase` itself, since it looks at the counted losses afterwards. The last table checks
 * `dateOf` without any migration.
 */
import type { MigrationOutcome } from './migrationStatus.ts'
import { asc } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { openTestClient, openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { openOldDatabase } from '#test/world/version1.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaAttachments, schemaConversationTextChatSplits, schemaConversationTextMessageRTD, schemaConversationTextMessages, schemaConversationTextProjects, schemaConversationTexts, schemaLanguageModelsProviders } from '#ui/data/schema/schema.ts'
import { migrateConversations } from './migrateConversations.ts'
import { migrateProviders } from './migrateProviders.ts'
import { readOldDatabase } from './oldDatabase.ts'
import { dateOf } from './oldValues.ts'

// Stands in for the registry of models: `loadLanguageModels` resolves at once and loads nothing.
vi.mock('#ui/models/registry/languageModelsRegistryStore.ts', () => ({ useLanguageModelsRegistryStore: () => ({ loadLanguageModels: async () => {} }) }))

let old: ReturnType<typeof openOldDatabase>
beforeEach(async () => {
  for (const level of ['debug', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  old = openOldDatabase()
})

/**
 * Without options the signal is never aborted and the reports go nowhere. A test passes its own
 * only to stop the migration midway.
 */
async function migrate(migration: typeof migrateConversations, { signal = new AbortController().signal, report = () => {} }: Partial<Parameters<typeof migrateConversations>[0]> = {}): Promise<MigrationOutcome> {
  return migration({ database: await readOldDatabase(openTestClient(old.db)), signal, report })
}

const { content, createdAt, id, branchParentId } = schemaConversationTextMessages

/** The text of each message, with that of the message that it answers. */
async function readTree(): Promise<Record<string, string | undefined>> {
  const rows = await getWorkspaceDb().select({ id, branchParentId, content }).from(schemaConversationTextMessages).orderBy(asc(createdAt), asc(id))
  const textOf = (row?: typeof rows[number]) => (row?.content as { text: string }[] | undefined)?.[0]?.text
  // Texts serve as keys here, so each message of a case needs a text of its own. A message whose
  // parent matches no row is paired with undefined, which marks the beginning of a branch.
  return Object.fromEntries(rows.map(row => [textOf(row), textOf(rows.find(other => other.id === row.branchParentId))]))
}

describe('branches', () => {
  // Each case lists messages as id, parent and role, then the expected parent of each. Where no
  // message names a parent, all form one chain. Once one does, as `c` names `b` in the fourth
  // case, a later `d` without a parent begins a branch. In the circle of `a` and `b` only the link
  // of `b` is cut, so `a` still hangs below it.
  it.each([
    ['keeps them', [['a'], ['b', 'a'], ['c', 'a'], ['d', 'c']], { a: undefined, b: 'a', c: 'a', d: 'c' }],
    ['lets a message whose parent is gone begin one', [['a'], ['b', 'a'], ['c', 'gone'], ['d', 'c']], { a: undefined, b: 'a', c: undefined, d: 'c' }],
    ['joins what names no parents in the order of time', [['a'], ['b'], ['c']], { a: undefined, b: 'a', c: 'b' }],
    ['joins what was said before there were branches', [['a'], ['b', '', 'assistant'], ['c', 'b'], ['d']], { a: undefined, b: 'a', c: 'b', d: undefined }],
    ['finds a parent that stands later', [['b', 'a'], ['a']], { b: 'a', a: undefined }],
    ['loses nothing in a circle', [['a', 'b'], ['b', 'a'], ['c', 'b']], { a: 'b', b: undefined, c: 'b' }],
  ])('%s', async (_, messages, expected) => {
    // The index becomes the last digit of the seconds, so the third message is from 10:00:02 and a
    // case can hold ten at most. The id doubles as the text, by which `readTree` tells the
    // messages apart.
    old.addSession('s', null, 'Talk', { c: messages.map(([id, parent, role], index) => ({ id: id!, parent, role, text: id!, at: `2023-03-02 10:00:0${index}` })) })
    await migrate(migrateConversations)
    expect(await readTree()).toEqual(expected)
  })
})

it('keeps folders with their system prompts, dates, the order of the chats, web sources, and one attachment for each file', async () => {
  // Two messages carry this same text, yet `plan.png` must be stored once. The image without a
  // name must not arrive at all.
  const attachments = JSON.stringify({ images: [{ name: 'plan.png', size: 5, type: 'image/png' }, { size: 1 }], youtube_links: [{ name: 'A/B tests' }] })
  old.addFolder('f', 'Support', 'Be brief')
  // The chat with the later messages stands first on purpose: it must stay first, which sorting by
  // date would undo.
  old.addSession('s', 'f', 'Talk', {
    late: [{ id: '1', text: 'Look', at: '2023-11-14 22:13:20', more: { attachments } }, { id: '2', parent: '1', text: 'Nice', at: '2023-11-14 22:13:20', more: { attachments, real_time_data_sources: '[{"link":"https://a.org","site_name":"A"}]' } }],
    early: [{ id: '3', text: 'Hello', at: '2023-03-02 10:00:01', more: { prompt_response_metrics: '{"current":{"eval_count":30,"time_to_first_token":500}}' } }],
  })
  await migrate(migrateConversations)

  const db = getWorkspaceDb()
  const [conversation] = await db.select().from(schemaConversationTexts)
  const projects = await db.select().from(schemaConversationTextProjects)
  const splits = await db.select().from(schemaConversationTextChatSplits)
  const stored = await db.select().from(schemaAttachments)
  // The creation date lies one second before the earliest message, while the last activity is the
  // time of the latest ones.
  expect(conversation).toMatchObject({ createdAt: '2023-03-02 10:00:00', lastActivityAt: '2023-11-14 22:13:20' })
  expect(projects.find(project => project.id === conversation!.projectId)).toMatchObject({ name: 'Support', systemPrompt: { text: 'Be brief', mode: 'replace' } })
  expect(splits).toMatchObject([{ systemPrompt: { text: 'Be brief' } }, { systemPrompt: { text: 'Be brief' } }])
  // The slash in "A/B tests" becomes an underscore in the file id, but the name keeps it.
  expect(stored).toMatchObject([{ name: 'plan.png', fileId: 'plan.png.migrated', type: 'image' }, { name: 'A/B tests', fileId: 'A_B tests.migrated', type: 'youTubeLink' }])
  expect(splits.find(split => split.id === conversation!.chatSplitsOrder![0])!.attachments).toEqual(stored.map(({ id }) => ({ id, isSelected: true })))
  expect(await db.select().from(schemaConversationTextMessageRTD)).toMatchObject([{ provider: 'legacy', sources: [{ url: 'https://a.org', siteName: 'A', isSelected: true }] }])
  // The old time to the first token is in milliseconds, so 500 becomes 0.5 seconds. No speed was
  // stored, which gives 0 tokens per second.
  expect((await db.select().from(schemaConversationTextMessages)).find(({ responseMetricsInfo }) => responseMetricsInfo)).toMatchObject({ modelInfo: { id: 'gpt-4' }, responseMetricsInfo: { current: { completionTokens: 30, timeToFirstResponseInSec: 0.5, tokensPerSec: 0 } } })
})

it('names what cannot come, and brings the rest', async () => {
  old.addSession('1', null, 'Empty', {})
  // Cut-off JSON, the word "undefined" and, below, a broken order of chats must not cost the
  // conversation: it counts as the one that came, and only the session without a chat is named as
  // a failure.
  old.addSession('2', null, 'Whole', { c: [{ id: '1', text: 'Hello', more: { attachments: '{"images":', real_time_data_sources: 'undefined' } }] })
  old.db.exec(`UPDATE chat_sessions SET splits_order = '[' WHERE id = '2'`)
  expect(await migrate(migrateConversations)).toMatchObject({ detail: '1 conversation', hasFailed: false, failures: [{ name: 'Empty', reason: 'Its chat is missing in the file' }] })

  // Only what follows the last `::` remains of a model's id, so `gemini::models::pro` becomes
  // `pro`. It names no purpose and is therefore expected to be one for text.
  old.addProvider('gemini', 'Mine', '[{"id":"gemini::models::pro","label":"Pro"},{"id":"e","label":"E","purpose":["embedding"],"status":"available"}]')
  old.addProvider('openai', 'Old gateway', '[{')
  expect(await migrate(migrateProviders)).toMatchObject({ failures: [{ name: 'Old gateway', reason: 'Its list of models is damaged' }] })
  expect(await getWorkspaceDb().select().from(schemaLanguageModelsProviders)).toMatchObject([{
    providerId: 'googleGenerative',
    credentials: { apiKey: '' },
    models: [{ id: 'pro', label: 'Pro', purpose: { text: true } }, { id: 'e', purpose: { embedding: true }, status: 'available' }],
  }])
})

const TEXT = /text of \d+/g
/** The first byte of a page that holds rows. */
const LEAF = 13

/** The file with one of its pages of messages made unreadable, and the texts that lay there. */
function damage(bytes: Uint8Array, text: string): { bytes: Uint8Array, lost: string[] } {
  // `Buffer.from` copies the bytes, so the array passed in stays whole.
  const file = Buffer.from(bytes)
  // The header of an SQLite file holds the page size at byte 16, as two bytes with the higher
  // first.
  const size = file.readUInt16BE(16)
  // Pages begin at multiples of their size. The first page can't match, as it begins with the file
  // header instead of a page type.
  const start = Array.from({ length: file.length / size }, (_, page) => page * size).find(start => file[start] === LEAF && file.subarray(start, start + size).includes(text))!
  // In latin1 each byte is one character, so the binary parts of the page can't disturb the search
  // for texts.
  const lost = file.toString('latin1', start, start + size).match(TEXT)!
  // Zero is no valid page type, so SQLite reports damage whenever a query comes across this page.
  // The other bytes stay as they were.
  file[start] = 0
  return { bytes: file, lost }
}

// The three texts are the first, one from the middle and the last of 300, so the gap lies at
// either end of the table or between readable rows.
it.each(['text of 0 ', 'text of 150 ', 'text of 299 '])('loses only what lay on a damaged page, here with "%s"', async (text) => {
  // Thirty sessions of ten messages number the texts from 0 to 299: session 15 begins with 150.
  // The padding makes each row longer than 300 bytes, which spreads them over many pages, so that
  // one damaged page takes only a few.
  for (let session = 0; session < 30; session++)
    old.addSession(`s${session}`, null, `Talk ${session}`, { [`c${session}`]: Array.from({ length: 10 }, (_, index) => ({ id: `${session}-${index}`, text: `text of ${session * 10 + index} ${'x'.repeat(300)}` })) })
  const { bytes, lost } = damage(old.db.serialize(), text)
  old.db.deserialize(bytes)
  const database = await readOldDatabase(openTestClient(old.db))
  const outcome = await migrateConversations({ database, signal: new AbortController().signal, report() {} })
  // Lost rows aren't failures of a conversation: all 30 still come, and the loss is counted for
  // the table instead.
  expect(outcome).toMatchObject({ detail: '30 conversations', failures: [] })
  expect(database.losses.get('messages')).toBe(lost.length)
  const kept = JSON.stringify(await getWorkspaceDb().select({ content }).from(schemaConversationTextMessages)).match(TEXT)!
  expect(kept).toHaveLength(300 - lost.length)
  expect(kept.filter(name => lost.includes(name))).toEqual([])
})

it('ends between two conversations when it is stopped', async () => {
  for (const id of ['1', '2', '3'])
    old.addSession(id, null, id, { [id]: [{ id, text: id }] })
  const stopper = new AbortController()
  // The stop comes from within the report on the second conversation. Those two must be complete,
  // with one message each, and the third must not have been begun.
  const outcome = await migrate(migrateConversations, { signal: stopper.signal, report: done => done === 2 && stopper.abort() })
  expect(outcome).toMatchObject({ detail: '2 conversations', failures: [] })
  expect(await getWorkspaceDb().$count(schemaConversationTextMessages)).toBe(2)
})

// The number 1683356889 is below 1e11, so it counts as seconds and is multiplied by 1000, while
// the text with three more digits is taken as milliseconds. An offset of +02:00 moves 07:08 back
// to 05:08 in UTC. The year 9999 is a valid date, but lies more than a day ahead of now.
it.each([
  ['2023-05-06 07:08:09', '2023-05-06T07:08:09.000Z'],
  ['2023-05-06T07:08:09+02:00', '2023-05-06T05:08:09.000Z'],
  [1683356889, '2023-05-06T07:08:09.000Z'],
  ['1683356889000', '2023-05-06T07:08:09.000Z'],
  ['2023-05-06', '2023-05-06T00:00:00.000Z'],
  ['yesterday', undefined],
  ['9999-01-01 00:00:00', undefined],
  [null, undefined],
])('reads the date %s', (value, expected) => {
  expect(dateOf(value)?.toISOString()).toBe(expected)
})
