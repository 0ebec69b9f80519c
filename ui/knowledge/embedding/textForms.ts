import type { SharedV4ProviderOptions } from '@ai-sdk/provider'

interface TextForm { prefix?: string, providerOptions?: SharedV4ProviderOptions }
interface TextForms { query: TextForm, document?: TextForm }

const sentence = { query: { prefix: 'Represent this sentence for searching relevant passages: ' } }
const gemma = { query: { prefix: 'task: search result | query: ' }, document: { prefix: 'title: none | text: ' } }

/** What the makers of these models ask for; a question then lies close to its answer. */
const FORMS: [modelId: RegExp, forms: TextForms][] = [
  [/nomic-embed-text/i, { query: { prefix: 'search_query: ' }, document: { prefix: 'search_document: ' } }],
  [/embedding-?gemma|gemini-embedding-2/i, gemma],
  [/arctic-embed(?:2|.*v2)/i, { query: { prefix: 'query: ' } }],
  [/mxbai-embed|arctic-embed/i, sentence],
  [/gemini-embedding-001/i, {
    query: { providerOptions: { google: { taskType: 'RETRIEVAL_QUERY' } } },
    document: { providerOptions: { google: { taskType: 'RETRIEVAL_DOCUMENT' } } },
  }],
  [/cohere\.embed/i, {
    query: { providerOptions: { bedrock: { inputType: 'search_query' } } },
    document: { providerOptions: { bedrock: { inputType: 'search_document' } } },
  }],
]

/** How a model tells questions from documents; most do not. */
export const textFormOf = (modelId: string, purpose: keyof TextForms): TextForm => FORMS.find(([pattern]) => pattern.test(modelId))?.[1][purpose] ?? {}
