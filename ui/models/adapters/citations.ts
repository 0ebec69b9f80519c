import type { MetadataExtractor } from '@ai-sdk/openai-compatible'
import type { JSONObject, JSONValue } from '@ai-sdk/provider'
import type { ResponseSource } from '../call/reply/streamingMessageUpdate.ts'
import { isRecord } from '#shared/isRecord.ts'
import { domainFromURL } from '#ui/core/texts/webAddresses.ts'

type Item = Record<string, unknown>

/** Our own part of a response's provider metadata. */
const METADATA_KEY = 'vorn'

const COLLECTED_FIELDS = ['knowledgeStackChunks', 'chunks', 'citations', 'query', 'knowledgeStackIds', 'querySettings', 'extras', 'degraded'] as const

const listOf = (value: unknown): Item[] => Array.isArray(value) ? value.filter(isRecord) : []
const toText = (value: unknown) => value === undefined || value === null ? '' : String(value)
const firstText = (...values: unknown[]) => values.map(toText).find(text => text.trim() !== '') ?? ''
const toNumber = (value: unknown) => Number.isFinite(Number(value)) ? Number(value) : 0

/** Of a source that no number in the text means: a model may number the pages in another order. */
const UNNUMBERED = -1

const isAddress = (value: unknown): value is string => typeof value === 'string' && value.startsWith('http')

/** Keeps the titles of the cited pages by their addresses: a page is often cited more than once, and in several pieces of a stream. */
function collectPages(found: JSONObject, { choices }: Item): void {
  const pieces = listOf(choices).map(({ delta, message }) => delta ?? message).filter(isRecord)
  for (const { url_citation: cited } of pieces.flatMap(({ annotations }) => listOf(annotations))) {
    if (!isRecord(cited) || !isAddress(cited.url))
      continue
    const pages = found.pages as JSONObject | undefined
    found.pages = { ...pages, [cited.url]: firstText(cited.title, pages?.[cited.url], cited.url) }
  }
}

function collect(found: JSONObject, body: unknown): void {
  if (!isRecord(body))
    return
  collectPages(found, body)
  for (const field of COLLECTED_FIELDS) {
    if (body[field] !== undefined && body[field] !== null)
      found[field] = body[field] as JSONValue
  }
}

const asMetadata = (found: JSONObject) => Object.keys(found).length > 0 ? { [METADATA_KEY]: found } : undefined

/** Keeps what an endpoint says of its own knowledge retrieval beside the answer. */
export const retrievalMetadataExtractor: MetadataExtractor = {
  async extractMetadata({ parsedBody }) {
    const found: JSONObject = {}
    collect(found, parsedBody)
    return asMetadata(found)
  },
  createStreamExtractor() {
    const found: JSONObject = {}
    return { processChunk: chunk => collect(found, chunk), buildMetadata: () => asMetadata(found) }
  },
}

function addressOf(item: Item): string {
  const metadata = isRecord(item.metadata) ? item.metadata : {}
  return firstText(item.url, item.itemPath, item.filePath, item.path, metadata.url, metadata.itemPath, metadata.filePath)
}

/** A chunk in the form in which our own knowledge stacks answer them. */
function toKnowledgeStackChunk(item: Item) {
  const address = addressOf(item)
  const isWebLink = /^https?:\/\//.test(address)
  const documentType = isWebLink ? 'webLink' as const : 'file' as const
  const name = firstText(item.sourceName, item.sourceId) || 'Vorn Stack source'
  const fileName = isWebLink ? {} : { fileName: name }
  return {
    chunkId: firstText(item.chunkId, item.id),
    knowledgeStackId: toText(item.knowledgeStackId),
    knowledgeStackName: firstText(item.knowledgeStackName, item.knowledgeStackId) || 'Vorn Stack',
    chunkText: firstText(item.chunkText, item.text, item.snippet),
    metadata: {
      documentType,
      ...fileName,
      filePath: address,
      chunkMetadata: isRecord(item.metadata) ? item.metadata : {},
      documentMetadata: {
        sourceId: toText(item.sourceId),
        sourceType: documentType,
        name,
        title: name,
        ...fileName,
        filePath: address,
        itemPath: address,
        url: address,
        ...isWebLink ? { webLinkTitle: name, webLinkUrl: address } : {},
      },
    },
    score: toNumber(item.score ?? item.similarity),
    searchType: firstText(item.searchType) || 'semantic',
    similarity: toNumber(item.similarity ?? item.score),
  }
}

/** The retrieval behind an answer, as if our own stacks had been asked; nothing when no chunk has text. */
export function toKnowledgeStackRetrieval(metadata: Item) {
  const stack = isRecord(metadata.knowledgeStackChunks) ? metadata.knowledgeStackChunks : {}
  const chunks = listOf(stack.chunks ?? metadata.chunks).map(toKnowledgeStackChunk).filter(({ chunkText }) => chunkText !== '')
  if (chunks.length === 0)
    return undefined
  const ids = [stack.knowledgeStackIds, metadata.knowledgeStackIds].find(Array.isArray) ?? []
  return {
    searchQuery: firstText(stack.searchQuery, metadata.query),
    knowledgeStackIds: ids.map(toText),
    totalChunksRetrieved: typeof stack.totalChunksRetrieved === 'number' ? stack.totalChunksRetrieved : chunks.length,
    chunks,
    querySettings: {
      searchType: 'semantic',
      similarityThreshold: 0,
      numberOfChunks: chunks.length,
      ...isRecord(metadata.querySettings) ? metadata.querySettings : {},
    },
    extras: { ...isRecord(metadata.extras) ? metadata.extras : {}, source: 'vorn-stack', degraded: metadata.degraded === true },
  }
}

/** Our own metadata of a response, when its endpoint sent any. */
export function readRetrievalMetadata({ providerMetadata }: { providerMetadata?: Item }): Item | undefined {
  const own = providerMetadata?.[METADATA_KEY]
  return isRecord(own) ? own : undefined
}

/** Whether an endpoint names pages only beside the text, where no number means one of them. */
export function citesWithoutNumbers(response: { providerMetadata?: Item }): boolean {
  const { pages, citations } = readRetrievalMetadata(response) ?? {}
  return isRecord(pages) && !(Array.isArray(citations) && citations.length > 0)
}

/** What an endpoint cites, as sources of the message. Knowledge-stack answers show their chunks instead. */
export function toResponseSources(response: { providerMetadata?: Item }): ResponseSource[] {
  const metadata = readRetrievalMetadata(response)
  if (!metadata || isRecord(metadata.knowledgeStackChunks) || Array.isArray(metadata.chunks))
    return []
  const { pages, citations } = metadata
  // Numbers in the text count the citations, so that pages must not come between them.
  if (citesWithoutNumbers(response))
    return Object.entries(pages as JSONObject).map(([url, title]) => ({ sourceType: 'url', id: url, number: UNNUMBERED, url, title: toText(title) }))
  // Endpoints that search the web cite bare addresses.
  if (Array.isArray(citations) && isAddress(citations[0]))
    return citations.map(toText).map(url => ({ sourceType: 'url', id: url, url, title: url, siteName: domainFromURL(url) ?? url }))
  return listOf(citations).map((item, index) => ({
    sourceType: 'url',
    id: firstText(item.chunkId, item.id, item.sourceId) || `vorn-stack-source-${index + 1}`,
    url: addressOf(item),
    title: firstText(item.sourceName, item.sourceId) || `Vorn Stack source ${index + 1}`,
    providerMetadata: item,
  }))
}
