import type { TextChunk } from './chunkText.ts'
import { describe, expect, it } from 'vitest'
import { chunkByWindow, chunkText, createStreamingChunker, splitOversizedChunk } from './chunkText.ts'
import { createShortChunkJoiner } from './joinShortChunks.ts'

const texts = (chunks: TextChunk[]) => chunks.map(({ chunkText }) => chunkText)

describe('cutting a text', () => {
  it.each([
    ['windows that share their edges', { method: 'recursive-character', chunkSize: 4, overlap: 2 }, ['abcd', 'cdef', 'efgh', 'ghij', 'ij']],
    ['pieces of one size', { method: 'character', chunkSize: 4 }, ['abcd', 'efgh', 'ij']],
    ['pieces without crumbs', { method: 'character', chunkSize: 4, minChunkSize: 3 }, ['abcd', 'efgh']],
    ['the whole, however short', { method: 'file', minChunkSize: 100 }, ['abcdefghij']],
  ] as const)('gives %s', (_, options, expected) => {
    expect(texts(chunkText('abcdefghij', options))).toEqual(expected)
  })

  it('gives sentences with their places', () => {
    expect(chunkText('One sentence.  A second!   rest', { method: 'sentence' }).map(({ startIndex, endIndex }) => [startIndex, endIndex])).toEqual([[0, 13], [15, 24], [27, 31]])
  })

  it('splits a sentence that is too long, at its place in the text', () => {
    const [sentence] = chunkText('x'.repeat(10), { method: 'sentence' })
    expect(splitOversizedChunk({ ...sentence!, startIndex: 100 }, 6).map(({ startIndex, endIndex }) => [startIndex, endIndex])).toEqual([[100, 106], [106, 110]])
  })

  it.each([1, 3, 100])('gives the same windows when the text arrives %i characters at a time', (size) => {
    const text = 'The ferry leaves at nine, and again at noon.'
    const chunker = createStreamingChunker('recursive-character', 12, 5)
    const pieces = text.match(new RegExp(`.{1,${size}}`, 'g'))!.flatMap(piece => chunker.push(piece))
    const place = ({ chunkText, startIndex, endIndex, chunkOrder }: TextChunk) => [chunkText, startIndex, endIndex, chunkOrder]
    expect([...pieces, chunker.end() ?? []].flat().map(place)).toEqual(chunkByWindow(text, 12, 5).filter(({ endIndex }, index, all) => endIndex > (all[index - 1]?.endIndex ?? 0)).map(place))
  })

  it.each([[12, 5], [7, 0]])('cuts no emoji in two with chunks of %i that share %i, and leaves nothing out', (size, overlap) => {
    const text = '🚢⚓ at 9 🌅🌊🌊🌊🐟🐟🐟 and at noon 🍽️ again 🌙'.repeat(3)
    const chunker = createStreamingChunker('recursive-character', size, overlap)
    const chunks = [...[...text].flatMap(piece => chunker.push(piece)), chunker.end() ?? []].flat().flatMap(chunk => splitOversizedChunk(chunk, size, overlap))
    for (const cut of [chunks, chunkByWindow(text, size, overlap)]) {
      expect(texts(cut).filter(chunk => !chunk.isWellFormed())).toEqual([])
      expect(cut.map(({ chunkText, overlapBefore }) => chunkText.slice(overlapBefore)).join('')).toBe(text)
    }
  })

  it.each([
    ['the rows of a table', '101234;390.590,73;24.04.2026\n'],
    ['the cells of a long row', '390.590,73;-906.834,64;'],
    ['numbers in a text without blanks', '今年12月31日の売上高は1234567円で'],
    ['numbers between words', 'In 2026 they sold 1 234 567 of them, '],
  ])('leaves %s whole', (_, part) => {
    const text = part.repeat(40)
    const numbersIn = (text: string) => text.match(/[-\d][\d., ]*\d/g) ?? []
    for (const overlap of [0, 50]) {
      const chunker = createStreamingChunker('recursive-character', 240, overlap)
      const chunks = [...chunker.push(text), chunker.end() ?? []].flat()
      expect(new Set(texts(chunks).flatMap(numbersIn))).toEqual(new Set(numbersIn(part)))
      expect(chunks.map(({ chunkText, overlapBefore }) => chunkText.slice(overlapBefore)).join('')).toBe(text)
      expect(Math.max(...texts(chunks).map(({ length }) => length))).toBeLessThanOrEqual(240)
    }
  })

  it('cuts a table with wide gaps into as many rows as one with narrow gaps, and still cuts a text of blanks', () => {
    const table = (gap: number) => Array.from({ length: 40 }, (_, row) => ['Inventories of finished goods', 1000 + row, 2000 + row].join(' '.repeat(gap))).join('\n')
    const rowsOf = (text: string) => {
      const chunker = createStreamingChunker('recursive-character', 240, 50)
      const chunks = [...text.match(/.{1,100}/gs)!.flatMap(piece => chunker.push(piece)), chunker.end() ?? []].flat()
      return texts(chunks.flatMap(chunk => splitOversizedChunk(chunk, 240, 50))).map(chunk => chunk.match(/Inv/g)?.length)
    }
    expect(rowsOf(table(80))).toEqual(rowsOf(table(8)))
    expect(chunkByWindow(`${' '.repeat(10_000)}end`, 240)[0]!.startIndex).toBeGreaterThan(8000)
  })

  it('joins the short sentences of a list to chunks that a model can read, and leaves none out', () => {
    const list = Array.from({ length: 100 }, (_, index) => `${index}. Chapter ${index}.\n`).join('')
    const chunker = createStreamingChunker('sentence', 100)
    const joiner = createShortChunkJoiner(20, 100)
    const joined = texts([...joiner.push([...chunker.push(list), chunker.end() ?? []].flat()), ...joiner.end()])
    expect(joined.join('')).toBe(list)
    expect(Math.max(...joined.map(({ length }) => length))).toBeLessThan(120)
  })

  it('waits for the end of a sentence', () => {
    const chunker = createStreamingChunker('sentence', 100)
    expect(texts(chunker.push('It is 3.'))).toEqual([])
    expect(texts(chunker.push('5 km. Go'))).toEqual(['It is 3.5 km. '])
    expect(chunker.end()?.chunkText).toBe('Go')
  })
})
