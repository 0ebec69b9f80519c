/*
 * Checks the sentence that names what goes with a deleted project, from no contents through nested
 * projects to the singular form.
 */
import type { ConversationTreeNode } from '#ui/data/projects/projectTree.ts'
import { expect, it } from 'vitest'
import { describeContents } from './projectContents.ts'

const conversation = { key: 'c', type: 'conversation', children: [] }
const project = (...children: object[]) => ({ key: 'p', type: 'project', children })

it.each([
  ['nothing', [], 'In total, this deletes: 0 conversations. Archived conversations stay.'],
  ['all below it', [conversation, project(conversation, project(conversation))], 'In total, this deletes: 2 projects below it, 3 conversations. Archived conversations stay.'],
  ['a single one', [conversation], 'In total, this deletes: 1 conversation. Archived conversations stay.'],
])('counts %s for the question before a project is deleted', (_, contents, expected) => {
  // The cast is needed because the nodes carry no row data; counting reads just their key, type
  // and children.
  expect(describeContents(contents as unknown as ConversationTreeNode[])).toBe(expected)
})
