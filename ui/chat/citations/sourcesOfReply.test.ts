/*
 * Checks which of three lists gives a reply its sources: what the model's update brings, what the
 * program has found, or what the reply had before it went on. With nothing above the reply, no
 * citation can be taken over, so the results show this choice alone.
 */
import type { JSONObject } from '@ai-sdk/provider'
import { expect, it } from 'vitest'
import { sourcesOfReply } from './sourcesOfReply.ts'

const [a, b] = ['https://a.example', 'https://b.example'].map(url => ({ sourceType: 'url', id: url, number: -1, url }))
const known = { text: 'Yes [1]', earlier: [], above: [] }

it('adds to the sources of a reply that goes on', () => {
  const [first, second] = ['a', 'b'].map(id => ({ sourceType: 'document', id, title: id }))
  // The documents have no url. Two missing urls must not count as the same page, or the new one
  // would push out the earlier one.
  expect(sourcesOfReply({ sources: [a!, second!] }, { ...known, earlier: [first!, a!] })).toEqual([first, a, second])
})

it('keeps the number of a source when a reply goes on and its server names the same page beside the text', () => {
  const ours = { id: 'ours', number: 1, url: a!.url }
  // Were the server's entry to win here, number 1 in the text would lose its source.
  expect(sourcesOfReply({ sources: [a!, b!], providerMetadata: { vorn: { pages: {} } } }, { ...known, earlier: [ours] })).toEqual([ours, b])
})

it.each<[vendor: string, id: string, vorn?: JSONObject]>([
  ['anthropic', 'ours'],
  ['openRouter', 'theirs'],
  ['openaiCompatible', 'ours', { pages: { 'https://a.example': 'A' } }],
  ['openaiCompatible', 'theirs', { pages: { 'https://a.example': 'A' }, citations: ['https://a.example'] }],
])('knows whose source a number means when %s has searched, too: %s', (descriptiveProviderId, id, vorn) => {
  const extras = { splitLanguageModelInfoMetadata: { languageModel: null, modelInfo: null, descriptiveProviderId } }
  const update = { sources: [{ sourceType: 'url', id: 'theirs' }], providerMetadata: vorn && { vorn }, extras }
  expect(sourcesOfReply(update, { ...known, found: [{ id: 'ours', number: 1 }] })).toMatchObject([{ id }])
})
