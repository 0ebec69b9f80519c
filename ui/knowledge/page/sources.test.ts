/*
 * Checks the pure rules behind the page: merging sources, turning text into notes, finding links,
 * choosing the shown status and reading a context length. The cases run without a store, a server
 * or a desktop.
 */
import { describe, expect, it } from 'vitest'
import { findLinks } from '../sources/linkSources.ts'
import { shownStatus } from './itemStatus.ts'
import { fileSource, MAX_FILES, mergeSources, noteFromText, noteSource } from './newSources.ts'
import { readContextLength } from './ollamaContextLength.ts'

const files = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => fileSource(`/docs/${from + index}.txt`))

describe('new sources', () => {
  it('find room for as many files as a stack takes', () => {
    // The stack holds files 0 to 27. Of those given, 27 is known and the second 28 repeats the
    // first, so both are duplicates. That leaves 28 to 39 as new, but only two places are free: 28
    // and 29 go in, and the rest are dropped without being called duplicates.
    const { items, duplicates } = mergeSources('files', files(0, 28), [...files(27, 29), ...files(28, 40)])
    expect(items).toHaveLength(MAX_FILES)
    expect(duplicates.map(({ path }) => path)).toEqual(['/docs/27.txt', '/docs/28.txt'])
  })

  it('are in the list once, the newest note on top', () => {
    const link = { id: 'a', processingStatus: 'pending' as const, videoId: 'v', url: 'https://youtu.be/v' }
    // The videoId is compared before the url, so two spellings of one address are the same video,
    // and the entry already in the list stays.
    expect(mergeSources('youTubeLinks', [link], [{ ...link, id: 'b', url: 'https://www.youtube.com/watch?v=v' }]).items).toEqual([link])
    // Notes have nothing but their own id to be compared by, so equal content does not make them
    // duplicates.
    const [old, fresh] = [noteSource('Old', 'a'), noteSource('New', 'a')]
    expect(mergeSources('notes', [old], [fresh]).items).toEqual([fresh, old])
  })

  it.each([
    ['one line', 'one line', 'one line'],
    ['Pier\r\n\r\nIn the north', 'Pier', 'In the north'],
    ['\n\ntext', 'Untitled', 'text'],
    [`${'a'.repeat(200)}\nrest`, 'a'.repeat(120), `${'a'.repeat(200)}\nrest`],
  ])('become a note when %j is dropped', (text, title, content) => {
    // The last row has a first line of 200 characters: the title gets 120 of them, and the content
    // keeps the whole text.
    expect(noteFromText(text)).toMatchObject({ title, content, processingStatus: 'pending' })
  })

  it.each([
    ['webLinks', 'see https://A.example, https://a.example/ and a.example/b or ftp://a.example', ['https://a.example/']],
    ['youTubeLinks', 'https://youtu.be/abcdefghijk https://a.example/', ['https://youtu.be/abcdefghijk']],
  ] as const)('of the kind %s are found in a text', (kind, text, links) => {
    // Addresses that differ only in the case of the host and a final slash count as one. Those
    // without a scheme or with ftp are not web links.
    expect(findLinks(kind, text)).toEqual(links)
  })
})

it.each([
  [{ processingStatus: 'error', watchMode: 'ignore' }, 'error', 'completed'],
  [{ processingStatus: 'lockedPermanent', watchMode: 'ignore' }, undefined, 'lockedPermanent'],
  [{ processingStatus: 'needsReprocessing', watchMode: 'ignore', lockAfter: 'completed' }, undefined, 'needsReprocessing'],
  [{ processingStatus: 'completed' }, 'processing', 'processing'],
  [{ processingStatus: 'error' }, undefined, 'error'],
] as const)('a source with %j, live %s, shows %s', (item, live, shown) => {
  // The first and third rows differ in lockAfter: without it, an ignored source hides even a live
  // error.
  expect(shownStatus({ id: 'a', ...item }, live)).toBe(shown)
})

it.each([
  [{ details: { context_length: '8192' }, model_info: { 'x.context_length': 512 } }, 8192],
  [{ model_info: { 'a.context_length': 4096, 'b.Context_Length': '8192', 'b.size': 99_999 } }, 8192],
  [{ details: {} }, undefined],
])('%j lets a model read %s tokens', (answer, length) => {
  // A length set on the server wins even over the model's own, here 8192 over 512.
  expect(readContextLength(answer)).toBe(length)
})
