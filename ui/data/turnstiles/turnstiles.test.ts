/*
 * Tests storing turnstiles through the public functions and a test database: converting older
 * conditions, refusing invalid input, installing starters beside the user's own turnstiles, and
 * removing attachment references. Conversions are checked on the row that `addTurnstile` returns,
 * so they cover validation and storage as well as the conversion itself.
 */
import type { TurnstileEntry } from '../schema/turnstileEntries.ts'
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { DEFAULT_TURNSTILE_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { fetchTurnstilesUsingAttachment, removeAttachmentFromTurnstile, removeAttachmentsFromTurnstiles } from './turnstileAttachments.ts'
import { fetchTurnstileFolders } from './turnstileFolders.ts'
import { addTurnstile, fetchTurnstiles, installOOTBTurnstiles, updateTurnstileById } from './turnstiles.ts'

// The exact lists expected below count on no rows being left from the test before.
beforeEach(openTestWorkspaceDb)

const condition = { target: 'assistant', kind: 'contains', pattern: 'x' }
/**
 * The cast lets old branch objects through, which the present entry type doesn't allow.
 */
const choice = (rest: object) => ({ isMeta: true, type: 'if', condition, ...rest }) as unknown as TurnstileEntry

describe('conditions of older versions', () => {
  // In the first case ` review ` is trimmed and moves up to the step. In the second both branches
  // skip 2, which merges into one count, while 2 and 3 can't be merged. A `skipCount` of 0 is not
  // replaced by the default of 1 and fails.
  it.each([
    [{ onPass: { action: 'goto', label: ' review ' }, onFail: 'continue' }, { onPass: 'gotoLabel', onFail: 'continue', gotoLabel: 'review' }],
    [{ onPass: { action: 'skip', count: 2 }, onFail: { action: 'skip', count: 2 } }, { onPass: 'skipNext', onFail: 'skipNext', skipCount: 2 }],
    [{ onPass: { action: 'skip', count: 2 }, onFail: { action: 'skip', count: 3 } }, 'Legacy conditional uses different skip counts on pass and fail, which is not supported.'],
    [{ onPass: { action: 'skip', skipCount: 0 } }, 'Legacy onPass skip action has an invalid skip count.'],
    [{ onFail: { action: 'jump' } }, 'Unsupported legacy onFail action "jump".'],
    [{ onFail: { action: 'goto', label: ' ' } }, 'Legacy onFail goto action is missing a target label.'],
  ])('%j', async (given, expected) => {
    const added = await addTurnstile({ name: 'T', entries: [choice(given)] })
    // A string in the second column is the expected error message, an object the expected step.
    if (typeof expected === 'string')
      expect(added).toMatchObject({ error: { message: expected } })
    else
      expect(added.unwrap().entries[0]).toEqual(choice(expected))
  })
})

it('refuses what is no turnstile', async () => {
  expect((await addTurnstile({ name: '', entries: [] })).isErr).toBe(true)
  expect((await addTurnstile({ name: 'T', entries: [{ isMeta: true, type: 'dance' } as unknown as TurnstileEntry] })).isErr).toBe(true)
  // An unknown folder is no reason to refuse: the turnstile goes to the built-in one. The update
  // names nothing but the name, so entries and folder must survive it.
  const { id } = (await addTurnstile({ name: 'T', entries: [], folderId: 'gone' })).unwrap()
  expect((await updateTurnstileById(id, { name: 'U' })).unwrap()).toMatchObject({ name: 'U', entries: [], folderId: DEFAULT_TURNSTILE_ORPHANAGE_FOLDER_ID })
})

it('keeps what has the name of a starter', async () => {
  const starters = [{ name: 'Review', entries: [{ prompt: 'a' }] }, { name: 'Plan', entries: [{ prompt: 'b' }] }]
  // The user's Review comes first, so the starter of that name has to give way and gets a number.
  await addTurnstile({ name: 'Review', entries: [] })
  await installOOTBTurnstiles(starters)
  const stored = (await fetchTurnstiles()).unwrap()
  expect(stored.map(({ name }) => name.replace(/\d{13}/, 'now')).toSorted()).toEqual(['Plan', 'Review', 'Review-now'])
  const folders = (await fetchTurnstileFolders()).unwrap()
  // The folder for starters was not created by the test, so installing them must have done it.
  expect(folders.find(({ id }) => id === stored.find(({ name }) => name === 'Plan')?.folderId)?.name).toBe('Default Turnstiles')
})

it('lets go of deleted attachments and touches nothing else', async () => {
  const refs = (...ids: string[]) => ids.map(id => ({ id, isSelected: true }))
  // Covers a step with two references, a meta step without the key, a step that will lose its last
  // reference, and one whose list is null.
  const steps: TurnstileEntry[] = [
    { prompt: 'one', partialSelectableAttachments: refs('a1', 'b2') },
    { isMeta: true, type: 'c', repeat: 2 },
    { prompt: 'three', partialSelectableAttachments: refs('a1') },
    { prompt: 'four', partialSelectableAttachments: null },
  ]
  const { id } = (await addTurnstile({ name: 'T', entries: steps })).unwrap()
  // Has `a1` as its prompt text and not as a reference, so no query below may match it.
  await addTurnstile({ name: 'other', entries: [{ prompt: 'a1' }] })
  // Shows the list of each step and tells a missing key (`none`) from null and from an emptied
  // list.
  const lists = ([row]: { entries: TurnstileEntry[] }[]) => row!.entries.map(entry => 'partialSelectableAttachments' in entry ? entry.partialSelectableAttachments : 'none')

  expect(await fetchTurnstilesUsingAttachment('a1')).toMatchObject([{ id }])
  // Index 2 is the third step with the meta step counted. The first step keeps its `a1`.
  expect(lists(await removeAttachmentFromTurnstile(id, 'a1', 2))).toEqual([refs('a1', 'b2'), 'none', [], null])
  // `a1` is now left in the first step alone, and `c3` is used nowhere, which must not disturb the
  // removal.
  const [rewritten, ...others] = await removeAttachmentsFromTurnstiles(['a1', 'c3'])
  expect(others).toEqual([])
  // The emptied list stays an empty list and null stays null; neither is turned into the other.
  expect(lists([rewritten!])).toEqual([refs('b2'), 'none', [], null])
  expect(rewritten!.entries[1]).toEqual(steps[1])
})
