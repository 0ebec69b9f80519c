/*
 * Checks the pure text helpers of the knowledge code: joining chunks, marking placeholders,
 * cutting long texts, naming sources and grouping them for a reply. No store or model is needed,
 * since the inputs are written out by hand. The cases for placeholders build on one another and
 * have to run in their order; the others stand alone.
 */
import { expect, it } from 'vitest'
import { getChunkSourceLabel } from '../message/chunkSource.ts'
import { groupReplySources } from '../message/replySources.ts'
import { markPlaceholders } from './markPlaceholders.ts'
import { cutIntoPieces } from './scrubTexts.ts'
import { stitchChunks } from './stackDocuments.ts'

/**
 * The end is worked out from the text: 'two three' from 4 ends at 13, and its overlap of 3 is the
 * word 'two'.
 */
const chunk = (chunkOrder: number, chunkText: string, startIndex: number, overlapBefore = 0) => ({ chunkOrder, chunkText, startIndex, endIndex: startIndex + chunkText.length, overlapBefore })

// In the last case 'one' ends at 3 and the next chunk starts at 8. Its overlap 'three' is not at
// the end of 'one', so it is kept whole after a line break.
it.each([
  ['shared text appears once, whatever the order', [chunk(1, 'two three', 4, 3), chunk(0, 'one two', 0)], 'one two three'],
  ['neighbours that touch stay together', [chunk(0, 'one t', 0), chunk(1, 'wo', 5)], 'one two'],
  ['a deleted neighbour takes nothing of the others along', [chunk(0, 'one', 0), chunk(2, 'three four', 8, 5)], 'one\nthree four'],
])('joins chunks to their document: %s', (_, chunks, text) => {
  expect(stitchChunks(chunks)).toBe(text)
})

// All rows share the group 'letter', and names are remembered between them. Ann Lee gets
// [PERSON_1-ab12] in the first row and keeps it in the next two, where the scrubbed text calls her
// PERSON_2. Run alone, the later rows would fail.
it.each([
  ['of one passage from those of all others, and leaves what the text itself has in brackets', '[PERSON_1] ([EMAIL_12]) called [PHONE] about [REF_12].', 'Ann Lee (ann@a.invalid) called 0123 about [REF_12].', 'ab12', '[PERSON_1-ab12] ([EMAIL_12-ab12]) called [PHONE] about [REF_12].'],
  ['who have a full name in several passages', '[PERSON_1] and [PERSON_2] agree.', 'Bob Ray and Ann Lee agree.', 'cd34', '[PERSON_1-cd34] and [PERSON_1-ab12] agree.'],
  ['of a passage that is scrubbed again and gets other numbers', '[PERSON_1] met [PERSON_2].', 'Kim met Ann Lee.', 'ab12', '[PERSON_1-ab12b] met [PERSON_1-ab12].'],
])('tells the people %s', (_, scrubbed, original, mark, marked) => {
  expect(markPlaceholders(scrubbed, original, 'letter', mark)).toBe(marked)
})

// The sentences fill 440 characters, so the first five pieces of at most 50 lie within them and
// can end at a space. The 90 letters x have no space and must be cut inside the word.
it('cuts long texts between words, without losing a letter', () => {
  const text = `${'Ann Smith lives here. '.repeat(20)}\n\n${'x'.repeat(90)}`
  const pieces = cutIntoPieces(text, 50)
  expect(pieces.join('')).toBe(text)
  expect(pieces.every(piece => piece.length > 0 && piece.length <= 50)).toBe(true)
  expect(pieces.slice(0, 5).every(piece => piece.endsWith(' '))).toBe(true)
})

// Blank titles count as missing, a printed page goes before the page number, and a line goes
// before both.
it.each([
  ['Guide • https://a.invalid', 'webLink', { webLinkTitle: 'Guide', webLinkUrl: 'https://a.invalid' }],
  ['Website', 'webLink', {}],
  ['YouTube', 'youTubeLink', { youTubeTitle: ' ' }],
  ['report.pdf • Page 4', 'file', { filePath: 'C:\\docs\\report.pdf', pageNumber: 4 }],
  ['report.pdf • Page 41 (50)', 'file', { fileName: 'report.pdf', pageNumber: 50, printedPage: '41' }],
  ['report.pdf • Line 12', 'file', { fileName: 'report.pdf', pageNumber: 4, lineNumber: 12 }],
  ['Unknown Source', 'note', { noteTitle: ' ' }],
])('names the source of a chunk: %s', (label, documentType, documentMetadata) => {
  expect(getChunkSourceLabel({ metadata: { documentType, documentMetadata } })).toBe(label)
})

// By similarity, stack B runs 3, 1, 4; by rerank score, 1 comes before 3. So chunk 1 moved up by
// one and 3 down by one, while 4 has no rerank score and no move.
it('groups the sources of a reply by stack, and says how far each was moved within it', () => {
  const of = (knowledgeStackId: string, chunkId: string, similarity: number, rerankScore?: number) => ({ knowledgeStackId, knowledgeStackName: knowledgeStackId, chunkId, similarity, rerankScore })
  const chunks = [of('B', '1', 0.2, 0.9), of('A', '2', 1, 0.8), of('B', '3', 0.8, 0.7), of('B', '4', 0.1)]
  const shown = (rerankModel: string) => groupReplySources({ chunks, querySettings: { rerankModel } }).map(({ name, chunks }) => [name, ...chunks.map(({ rank }) => rank?.delta)])
  expect(shown('jina-reranker-v3')).toEqual([['B', 1, -1, undefined], ['A', 0]])
  // Without a rerank model no moves are shown, even though the chunks carry rerank scores.
  expect(shown('none')).toEqual([['B', undefined, undefined, undefined], ['A', undefined]])
})
