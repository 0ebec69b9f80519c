/*
 * Runs the tag functions against a test workspace database opened before each test, and reads the
 * stored links back after tags are set, replaced, refused and cleared on one prompt.
 */
import { beforeEach, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaPromptsLibraryPrompts } from '../schema/schema.ts'
import { fetchAllTags, fetchPromptTagsMap, setPromptTags } from './tags.ts'

beforeEach(openTestWorkspaceDb)

it('replaces the tags of a prompt, making those that are missing', async () => {
  await getWorkspaceDb().insert(schemaPromptsLibraryPrompts).values({ id: 'p', title: 'Prompt', text: '' })
  const [known] = (await setPromptTags('p', [' Work '])).unwrap()
  // ' Work ', 'WORK' and 'work' all become 'work', so this call reuses the first row and links it
  // once.
  const set = (await setPromptTags('p', ['new', 'WORK', 'work'])).unwrap()
  expect(set.map(({ name }) => name)).toEqual(['new', 'work'])
  expect(set[1]).toEqual(known)
  expect((await fetchPromptTagsMap()).unwrap()).toEqual(new Map([['p', ['new', 'work']]]))

  expect((await setPromptTags('p', ['fine', ' '])).isErr).toBe(true)
  await setPromptTags('p', [])
  expect((await fetchPromptTagsMap()).unwrap()).toEqual(new Map())
  // Clearing the links leaves 'new' and 'work' stored; 'fine' was not inserted, as the blank name
  // beside it failed before any write.
  expect((await fetchAllTags()).unwrap()).toHaveLength(2)
})
