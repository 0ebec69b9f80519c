/*
 * Checks on one small tree which messages get a dot, which dots carry a fork, and how branches and
 * excerpts are worded. Both tests share the tree and change it on the way, so a new expectation
 * has to reckon with what earlier lines have set.
 */
import type { MessageNode } from '../../tree/messageNode.ts'
import { expect, it } from 'vitest'
import { branchLabels, excerptOf, miniMapDots } from './miniMapDots.ts'

/**
 * The role comes from the first letter of the id, and the uneven white space in the text gives the
 * excerpt something to collapse.
 */
const message = (id: string, children: MessageNode[] = [], rest: Partial<MessageNode> = {}) => ({ id, role: id.startsWith('u') ? 'user' : 'assistant', content: [{ type: 'text', text: `Text\n of  ${id}` }], children, ...rest }) as MessageNode

/**
 * Built from the leaf upwards, since a message takes its children when it is made: u1 forks into
 * a1 and a2, and a2 leads on to u3 and a4.
 */
const end = message('a4')
const third = message('u3', [end])
const second = message('a2', [third])
const other = message('a1')
const first = message('u1', [other, second])
const root = message('root', [first])
const idsOf = (...args: Parameters<typeof miniMapDots>) => miniMapDots(...args).map(({ node, fork }) => node.id + (fork ? '*' : '')).join(' ')

it('shows what stands on the page, and where one can choose', () => {
  expect(idsOf(root, { u1: 1 }, null)).toBe('u1 a2* u3 a4')
  // Without a path the first child is followed, so the branch ends at a1.
  expect(idsOf(root, null, null)).toBe('u1 a1*')
  // The dot at the marker keeps its fork, although u1, where the branches part, is no longer
  // shown.
  expect(idsOf(root, { u1: 1 }, 'a2')).toBe('a2* u3 a4')
  third.visibility = 'hidden'
  expect(idsOf(root, { u1: 1 }, null)).toBe('u1 a2* a4')
  expect(idsOf(null, null, null)).toBe('')
})

it('tells a message and its branches in a few words', () => {
  other.extras = { branchLabel: 'Short' }
  // The second child has no label of its own, so its role and its place give A2.
  expect(branchLabels(first)).toEqual(['Short', 'A2'])
  expect(excerptOf(end)).toBe('Text of a4')
  expect(excerptOf(message('a', [], { content: [{ type: 'text', text: '| Time | Notice |\n|:---|---:|\n| 2 years | 3 months |' }] }))).toBe('Time | Notice 2 years | 3 months')
  expect(excerptOf(message('a', [], { content: [{ type: 'text', text: '## Offers\n**One** [supplier](https://a.example) with 2 * 3 `parts`' }] }))).toBe('Offers One supplier with 2 * 3 parts')
})
