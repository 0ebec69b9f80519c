/*
 * Checks how an endpoint's retrieval data becomes knowledge-stack chunks or sources of a message,
 * and at the end how rows of custom headers are validated. The source tests either feed pieces to
 * a stream extractor and pass on what it has built, or write the metadata under its vorn key by
 * hand; both ways end in toResponseSources.
 */
import { describe, expect, it } from 'vitest'
import { retrievalMetadataExtractor, toKnowledgeStackRetrieval, toResponseSources } from './citations.ts'
import { validateCustomHeaderRows } from './customHeaders.ts'

describe('what an endpoint says of its own retrieval', () => {
  it('becomes chunks like those of our own stacks', () => {
    // Of the four entries two remain: the third has only blanks as text and the last is no record.
    // Both totals below are therefore 2.
    const retrieval = toKnowledgeStackRetrieval({
      query: 'q',
      degraded: true,
      chunks: [
        { id: 1, text: 'web', url: 'https://x.example/a', sourceName: 'A', similarity: 0.8 },
        { id: 2, snippet: 'file', metadata: { path: 1 }, filePath: '/b.txt', score: 2 },
        { id: 3, text: '  ' },
        'no record',
      ],
    })!
    expect(retrieval).toMatchObject({ searchQuery: 'q', totalChunksRetrieved: 2, querySettings: { numberOfChunks: 2 }, extras: { source: 'vorn-stack', degraded: true } })
    const [web, file] = retrieval.chunks
    // The numeric id becomes text, and score takes the value of similarity because the item has no
    // score.
    expect(web).toMatchObject({ chunkId: '1', score: 0.8, similarity: 0.8, metadata: { documentType: 'webLink', documentMetadata: { webLinkTitle: 'A', webLinkUrl: 'https://x.example/a' } } })
    expect(web!.metadata).not.toHaveProperty('fileName')
    // Without a sourceName or sourceId the default name stands in. An address that does not begin
    // with http or https makes the chunk a file.
    expect(file).toMatchObject({ chunkText: 'file', knowledgeStackName: 'Vorn Stack', metadata: { documentType: 'file', fileName: 'Vorn Stack source', filePath: '/b.txt' } })
    expect(toKnowledgeStackRetrieval({ chunks: [{ text: '' }] })).toBeUndefined()
  })

  it('reaches the message\'s sources through the pieces of a stream', () => {
    const extractor = retrievalMetadataExtractor.createStreamExtractor()
    extractor.processChunk({ id: 'x', choices: [] })
    // The empty record gets an id and a title from its position, counted from 1; the last item
    // uses its sourceId for both.
    extractor.processChunk({ citations: [{ id: 'a', sourceName: 'A', url: 'https://a.example' }, {}, { sourceId: 's' }] })
    const sources = toResponseSources({ providerMetadata: extractor.buildMetadata() })
    expect(sources.map(({ id, title, url }) => [id, title, url])).toEqual([['a', 'A', 'https://a.example'], ['vorn-stack-source-2', 'Vorn Stack source 2', ''], ['s', 's', '']])
    // A chunks array, even an empty one, marks a knowledge-stack answer, so the citation beside it
    // gives no source.
    expect(toResponseSources({ providerMetadata: { vorn: { chunks: [], citations: [{}] } } })).toEqual([])
  })

  it('names once each page that the text is annotated with', () => {
    const page = { url: 'https://a.example/b', title: 'B' }
    const piece = (...cited: object[]) => ({ choices: [{ delta: { annotations: cited.map(url_citation => ({ type: 'url_citation', url_citation })) } }] })
    const extractor = retrievalMetadataExtractor.createStreamExtractor()
    // The page comes three times and is kept once. Its last mention has no title and must not
    // overwrite 'B'; the entry without an address is skipped, and the page without a title is
    // named by its address.
    for (const chunk of [piece(page, { url: 'https://c.example' }), piece(page, { title: 'No address' }), piece({ url: page.url }), piece()])
      extractor.processChunk(chunk)
    const metadata = extractor.buildMetadata()!
    const pages = [[page.url, 'B'], ['https://c.example', 'https://c.example']]
    // Missing citations and an empty list must count alike, as no citations.
    for (const citations of [{}, { citations: [] }]) {
      // The filter below takes a source without a number for 1, so it stays empty only if each
      // source carries a number of zero or less.
      const sources = toResponseSources({ providerMetadata: { vorn: { ...metadata.vorn, ...citations } } })
      expect(sources.map(({ url, title }) => [url, title])).toEqual(pages)
      // The model may number the pages in another order: "[1]" means none of these.
      expect(sources.filter(({ number = 1 }) => number > 0)).toEqual([])
    }
    // Numbers in the text count the citations.
    expect(toResponseSources({ providerMetadata: { vorn: { ...metadata.vorn, citations: ['https://d.example'] } } })).toHaveLength(1)
  })

  it('may be bare addresses, which get the names of their sites', () => {
    // The site name loses www, path and query, while id, url and title keep the full address.
    const url = 'https://www.a.example/b?c=1'
    expect(toResponseSources({ providerMetadata: { vorn: { citations: [url, 'https://b.example'] } } })).toEqual([
      { sourceType: 'url', id: url, url, title: url, siteName: 'a.example' },
      { sourceType: 'url', id: 'https://b.example', url: 'https://b.example', title: 'https://b.example', siteName: 'b.example' },
    ])
  })
})

// A wholly blank row is skipped, and a valid value keeps its outer spaces. A line break in a value
// is refused because it could begin another header. Names are compared without regard to case, so
// X-A and x-a collide, and a refusal also drops the rows accepted before it.
it.each([
  [[['X-A', ' v '], [' ', '']], { headers: { 'X-A': ' v ' }, valid: true }],
  [[['X-A', ' ']], { headers: {}, valid: false, error: 'incomplete' }],
  [[['X A', 'v']], { headers: {}, valid: false, error: 'invalidName' }],
  [[['X-A', 'v\nX-B: w']], { headers: {}, valid: false, error: 'invalidValue' }],
  [[['X-A', 'v'], ['x-a', 'w']], { headers: {}, valid: false, error: 'duplicateName' }],
])('checks the header rows %j', (rows, result) => {
  expect(validateCustomHeaderRows(rows.map(([key, value]) => ({ key: key!, value: value! })))).toEqual(result)
})
