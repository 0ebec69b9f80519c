/** For a search engine of the web. */
export function buildWebQueryPrompt(additionalCustomQuery = ''): string {
  // Blank custom text becomes an empty string, which the filter drops, so the prompt then has
  // three lines and no gap. The date is read at each call.
  return [
    `Write the one web search query that finds what is needed to answer the user request below. Today is ${new Date().toDateString()}.`,
    'The query must stand on its own: replace words such as "it" or "there" by what they mean in the conversation. Use the language of the request, no quotes and no explanation.',
    additionalCustomQuery.trim() && `Take this into account: ${additionalCustomQuery.trim()}`,
    'Answer with the query alone, on one line.',
  ].filter(Boolean).join('\n')
}

/** For the user's own documents. */
export const KNOWLEDGE_QUERY_PROMPT = `Write the one search query that finds what is needed to answer the user request in a collection of the user's own documents. The query must stand on its own: replace words such as "it" or "there" by what they mean in the conversation. Answer with the query alone, on one line.`

/**
 * The five names must equal the keys of the schema in generateStructuredQuery.ts, which parses the
 * answer. A list that is missing there becomes empty, but a missing query or a contentContext
 * other than the two quoted words makes the parsing fail, and the caller then falls back to a
 * plain query.
 */
export const STRUCTURED_QUERY_PROMPT = `Answer with these five values:
1. synthesizedQuery: a search query that suits a collection of documents.
2. userQueryKeywords: the 6 to 8 main keywords of the user's query.
3. synthesizedQueryKeywords: the 6 to 8 main keywords of your own query.
4. contentContext: "fullContent" for summaries, thorough analyses and requests for a whole document or everything about a subject; "chunks" for single questions and facts.
5. documentReferences: the names of documents, files, videos and notes that the user mentions; empty when there are none.`
