/*
 * Builds the tools with which a model searches, lists and reads the user's knowledge stacks during
 * a reply. Each tool does its work inside `answer`, which turns failures into an `error` field
 * that the model can read and throws only when the call was stopped. The user's settings set the
 * bounds: they name the stacks that may be read, and once they ask for scrubbing, the model cannot
 * turn it off. The search tool also keeps state between its calls, so that chunks from several
 * searches add up for one reply.
 */
import type { MiddlewareContext } from '#ui/chat/request/requestContext.ts'
import type { FoundChunk } from './foundChunk.ts'
import type { StacksQuery } from './queryStacks.ts'
import { tool } from 'ai'
import { z } from 'zod'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { KNOWLEDGE_STACK_TOOL_PREFIX } from '#ui/models/call/internalToolNames.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { resolvePrompt } from '#ui/webdata/run/resolvePrompt.ts'
import { fetchKnowledgeStacksByIds, findKnowledgeStackById } from '../records/knowledgeStacks.ts'
import { askStore, isMissingStore } from './askStore.ts'
import { keepChunks } from './keptChunks.ts'
import { queryKnowledgeStacks } from './queryStacks.ts'
import { findIgnored, readStackDocument } from './stackDocuments.ts'

/**
 * The query and the signal are left out because each tool call brings its own.
 */
interface StackToolsOptions extends Omit<StacksQuery, 'query' | 'signal'>, Pick<MiddlewareContext, 'report'> {}

/**
 * Takes the place of a missing abort signal. Nobody holds its controller, so it cannot fire, and
 * the tools need no check for undefined.
 */
const never = new AbortController().signal

/** Runs a tool. The model reads why it failed; only what was stopped is thrown. */
async function answer<Answer extends object, Empty extends object>(
  signal: AbortSignal,
  empty: Empty,
  work: () => Promise<Answer>,
): Promise<Answer | Empty & { error: string }> {
  // A call that was stopped before it began does no work at all.
  signal.throwIfAborted()
  try {
    return await work()
  }
  catch (error) {
    // Once the signal has fired, its reason replaces whatever error the work ended with, so that a
    // stop does not reach the model as a failed tool.
    signal.throwIfAborted()
    logError('A tool for knowledge stacks failed', error)
    // The fields of `empty` give a failed answer the same lists and texts as a good one, only
    // without content. The fallback text covers thrown values that have no message or an empty
    // one.
    return { error: (error as Error | undefined)?.message || 'Unknown error occurred', ...empty }
  }
}

/** What a model has read, such as a web page, may want it to look into the user's other stacks. */
function assertChosen(knowledgeStackId: string, { settings }: StackToolsOptions): void {
  // The contents and document tools get the stack's id from the model, so both must call this
  // before they ask for anything. Search and list take their ids from the settings instead.
  if (!settings.knowledgeStackIds.includes(knowledgeStackId))
    throw new Error('The user has not chosen this knowledge stack')
}

/**
 * Call this once for each reply: `given` lives as long as the returned tool, and a shared tool
 * would mix the chunks of different replies.
 */
function searchTool({ settings, report, ...search }: StackToolsOptions) {
  /** All chunks that this reply has been given, for its sources and for later prompts. */
  const given = new Map<string, FoundChunk>()
  return tool({
    description: 'Perform a semantic, hybrid, or keywords search to retrieve information for a given query in Knowledge Stacks, returning relevant chunks and metadata.',
    inputSchema: z.object({
      query: z.string().describe('What to look for, as a question or in keywords that stand on their own'),
      numberOfChunks: z.int().min(1).max(30).optional().describe('How many chunks each stack gives at most'),
      similarityThreshold: z.number().min(0).max(1).optional().describe('Leaves out what fits less well, from 0 to 1: 0.1 leaves out hardly anything, 0.5 keeps only what clearly fits'),
      searchType: z.enum(['keyword', 'semantic', 'hybrid']).optional(),
      synthesizePrompt: z.boolean().optional().describe('Rewrites the query with the conversation in mind'),
      enablePiiScrubbing: z.boolean().optional().describe('Removes personal data from the results'),
      fullContentContextLimit: z.int().min(0).optional().describe('How many whole documents may take the place of chunks'),
    }),
    // What remains in `wishes` is laid over the settings by name, so a new field in the schema
    // must be called exactly like the setting that it changes.
    execute: ({ query: asked, enablePiiScrubbing, ...wishes }, { abortSignal = never }) => answer(abortSignal, { results: [], totalResults: 0 }, async () => {
      // The search runs with the prompt as resolved against the messages so far, not with the
      // model's raw words. If nothing is left of it, the model gets an error instead of an empty
      // result.
      const query = resolvePrompt([...search.lineageMessageNodes], asked).effectiveQuery
      if (!query)
        throw new Error('No search query available for knowledge stack search')
      // An option that is present but undefined would wipe out the user's own setting in the
      // spread below. With { numberOfChunks: 5, searchType: undefined } only numberOfChunks is
      // replaced, and the user's search type stays.
      const wanted = Object.fromEntries(Object.entries(wishes).filter(([, value]) => value !== undefined))
      // The user's protection is not the model's to switch off.
      const ownSettings = { ...settings, ...wanted, enablePiiScrubbing: settings.enablePiiScrubbing || enablePiiScrubbing === true }
      const found = await queryKnowledgeStacks({ ...search, query, settings: ownSettings, signal: abortSignal })
      // A failed scrubbing comes back as a field of the result. Throwing here keeps its chunks
      // from the model and from `given`.
      if (found.piiScrubbingError)
        throw new Error('PII scrubbing error occurred during knowledge stack search')
      // The search may end after the reply was stopped; then nothing may be kept or reported.
      abortSignal.throwIfAborted()
      if (found.chunks.length > 0) {
        // Keys are chunk ids, so a chunk that is found again replaces its earlier copy. If one
        // search finds a and b and the next b and c, `given` holds three chunks, not four.
        found.chunks.forEach(chunk => given.set(chunk.chunkId, chunk))
        // The chunks of earlier searches may be unscrubbed, when the model asks for scrubbing only now.
        const knowledgeStackChunksId = await keepChunks(
          { ...found, chunks: [...given.values()] },
          { ...ownSettings, enablePiiScrubbing: settings.enablePiiScrubbing },
        )
        // Tells of all searches so far: `chunksRetrieved` is the size of `given`, while the
        // structured query metadata belongs to the latest search alone.
        report({
          knowledgeStacks: {
            knowledgeStackIds: settings.knowledgeStackIds,
            chunksRetrieved: given.size,
            knowledgeStackChunksId,
            structuredQueryMetadata: found.structuredQueryMetadata,
          },
        })
      }
      // Keeping the chunks takes time as well, so a stop in between is caught before the model
      // gets an answer.
      abortSignal.throwIfAborted()
      // Uses the merged setting, so names are also held back when only the model asked for
      // scrubbing. The ids stay in the answer, and the document tool accepts them as a reference.
      const isScrubbed = ownSettings.enablePiiScrubbing
      return {
        results: found.chunks.map(({ chunkText, similarity: score, knowledgeStackId, knowledgeStackName, metadata }) => {
          const { itemId, documentType, documentMetadata: { fileName, filePath, mimeType } } = metadata
          return {
            content: chunkText,
            // Files and stacks are often named for people.
            metadata: { ...!isScrubbed && { fileName, filePath, knowledgeStackName }, mimeType, score, knowledgeStackId, itemId, documentType },
          }
        }),
        totalResults: found.totalChunksRetrieved,
        query,
        searchQuery: found.searchQuery,
        searchType: ownSettings.searchType,
        synthesizedQuery: found.searchQuery === query ? undefined : found.searchQuery,
        fullContentContext: found.fullContentDocumentReferences.length > 0,
        fullContentDocumentReferences: isScrubbed ? [] : found.fullContentDocumentReferences,
      }
    }),
  })
}

/**
 * Takes no id from the model, only those in the settings. With scrubbing on, titles and files are
 * held back, but ids and figures stay, so that a stack can still be passed to the other tools.
 */
function listTool({ settings }: StackToolsOptions) {
  return tool({
    description: 'List all knowledge stacks that the user has chosen, with their metadata',
    inputSchema: z.object({}),
    execute: (_, { abortSignal = never }) => answer(abortSignal, { knowledgeStacks: [] }, async () => {
      const stacks = await fetchKnowledgeStacksByIds(settings.knowledgeStackIds)
      return {
        knowledgeStacks: stacks.map(({ id, title, composeSettings, querySettings, files, vectorInfo }) => ({
          id,
          title: settings.enablePiiScrubbing ? undefined : title,
          composeSettings,
          querySettings,
          totalDocuments: vectorInfo?.totalFiles,
          files: settings.enablePiiScrubbing ? undefined : files?.filter(({ ignored }) => !ignored).map(({ id, name, path }) => ({ id, name, path })),
        })),
      }
    }),
  })
}

/** Each name costs some fifty tokens. */
const MOST_LISTED = 500

/** What only the store knows: the files of folders, the conversations of projects, and the ids of all documents that are ignored for retrieval. */
async function listOtherDocuments(knowledgeStackId: string, knownIds: ReadonlySet<string>, signal: AbortSignal) {
  // A stack without a store is no failure here: its error passes the check, and unwrap turns it
  // into an empty list. The contents then come from the stack's row alone.
  const stored = await Result.from(() => askStore('getKnowledgeStackDocuments', { knowledgeStackId }, signal))
  if (stored.isErr && !isMissingStore(stored.error))
    throw stored.error
  const documents = stored.unwrap(documents => documents, () => [])
  // Asks about known documents too, because the caller also filters the entries of the stack's row
  // by this set.
  const ignored = documents.length > 0 ? await findIgnored(knowledgeStackId, documents.map(({ itemId }) => itemId), signal) : new Set<string>()
  // Leaving out known ids keeps a document that is both in the row and in the store from being
  // listed twice.
  const byType = Map.groupBy(documents.filter(({ itemId }) => !knownIds.has(itemId)), ({ documentType }) => documentType)
  function others(type: string): (Record<string, unknown> & { id: string })[] {
    // The id comes last so that a field of the same name in the metadata cannot replace it.
    return (byType.get(type) ?? []).map(({ itemId: id, documentMetadata }) => ({ ...documentMetadata, id }))
  }
  return { others, ignored }
}

/**
 * Joins two sources: the lists in the stack's own row, and whatever else the store holds. The
 * row's entries come first, so they are also the last to be lost when a list is cut.
 */
function contentsTool(options: StackToolsOptions) {
  return tool({
    description: 'Get list of files, notes, videos, web pages and conversations in a knowledge stack',
    inputSchema: z.object({ knowledgeStackId: z.string(), contentType: z.enum(['all', 'files', 'notes']).default('all') }),
    execute: ({ knowledgeStackId, contentType }, { abortSignal = never }) =>
      answer(abortSignal, { contents: { files: [], notes: [], youTubeLinks: [] } }, async () => {
        assertChosen(knowledgeStackId, options)
        const stack = (await findKnowledgeStackById(knowledgeStackId)).unwrap()
        const { files, notes, youTubeLinks } = stack
        const { others, ignored } = await listOtherDocuments(
          knowledgeStackId,
          new Set([...files ?? [], ...notes ?? [], ...youTubeLinks ?? []].map(({ id }) => id)),
          abortSignal,
        )
        // Either mark is enough to hide an item: the one on its entry in the row or the one in the
        // store.
        const isShown = (item: { id: string, ignored?: boolean }) => !item.ignored && !ignored.has(item.id)
        // `kinds` names the content types under which a list is shown. With 'notes' only the notes
        // remain; videos, web links and conversations show up under 'all' alone. The other lists
        // are still returned, but empty.
        const listed = <T extends { id: string }>(list: T[] | null, ...kinds: string[]): T[] => kinds.includes(contentType) ? (list ?? []).filter(isShown) : []
        const all = {
          files: [
            ...listed(files, 'all', 'files').map(({ id, name, path, size, type, lastModifiedAt, processingStatus }) => ({
              id,
              name,
              path,
              size,
              type,
              lastModifiedAt,
              processingStatus,
            })),
            ...listed(others('file'), 'all', 'files').map(({ id, fileName: name, filePath: path, fileSize: size, fileType: type, lastModifiedAt }) => ({
              id,
              name,
              path,
              size,
              type,
              lastModifiedAt,
              processingStatus: 'completed',
            })),
          ],
          notes: listed(notes, 'all', 'notes').map(({ id, title, type, createdAt, updatedAt, processingStatus }) => ({
            id,
            title,
            type,
            createdAt,
            updatedAt,
            processingStatus,
          })),
          youTubeLinks: listed(youTubeLinks, 'all').map(({ id, title, url, videoId, processingStatus }) => ({ id, title, url, videoId, processingStatus })),
          webLinks: listed(others('webLink'), 'all').map(({ id, webLinkTitle: title, webLinkUrl: url }) => ({ id, title, url })),
          conversations: listed(others('conversation'), 'all').map(({ id, conversationTitle: title, lastActivityAt }) => ({ id, title, lastActivityAt })),
        }
        // Each kind is cut by itself, after ignored items are gone. 700 files and 20 notes become
        // 500 and 20, while `totalItems` says 720.
        const contents = Object.fromEntries(Object.entries(all).map(([kind, list]) => [kind, list.slice(0, MOST_LISTED)]))
        // `totalItems` tells the model when the lists are cut.
        return { knowledgeStackId, knowledgeStackTitle: stack.title, contents, totalItems: Object.values(all).reduce((sum, list) => sum + list.length, 0) }
      }),
  })
}

function documentTool(options: StackToolsOptions) {
  return tool({
    description: 'Retrieve full content of a specific document from a knowledge stack',
    inputSchema: z.object({
      knowledgeStackId: z.string(),
      filePath: z.string().describe('Path, name or id of the document, as a search or the list of contents gives it'),
    }),
    execute: ({ knowledgeStackId, filePath }, { abortSignal = never }) => answer(abortSignal, { content: '' }, async () => {
      assertChosen(knowledgeStackId, options)
      // The scrubbing model must be found before the document is read, since readStackDocument
      // scrubs only when it is given one.
      const piiModelInfo = options.settings.enablePiiScrubbing ? (await useModelSquadStore().findPIIScrubbingModel()).unwrap() : undefined
      const { content, totalChunks } = await readStackDocument({ knowledgeStackId, reference: filePath, piiModelInfo, signal: abortSignal })
      // The length is that of the text as handed out, so after scrubbing it can differ from the
      // stored text.
      return { knowledgeStackId, filePath, content, totalChunks, contentLength: content.length }
    }),
  })
}

/** Lets the model look into the user's stacks by itself. */
export function createKnowledgeStackTools(options: StackToolsOptions) {
  // The keys are the names by which the model calls the tools. They share one prefix, and the set
  // is fixed when the tools are created.
  return {
    [`${KNOWLEDGE_STACK_TOOL_PREFIX}search`]: searchTool(options),
    [`${KNOWLEDGE_STACK_TOOL_PREFIX}list`]: listTool(options),
    // Left out when personal data has to be removed: the whole answer is names.
    ...!options.settings.enablePiiScrubbing && { [`${KNOWLEDGE_STACK_TOOL_PREFIX}contents`]: contentsTool(options) },
    [`${KNOWLEDGE_STACK_TOOL_PREFIX}document`]: documentTool(options),
  }
}
