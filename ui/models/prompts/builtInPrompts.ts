/*
 * Gathers the instructions for models in one table and derives the id type, the list of
 * replaceable prompts and the id check from it, so that a new entry in the table reaches all
 * three. A prompt builder takes an id, prefers the user's active text and otherwise uses the
 * default from the list. It then fills the words in braces in a single pass. A placeholder must
 * therefore be spelled exactly as its builder spells it; one that the builder does not know stays
 * in the prompt as plain text.
 */
import { ATTACHMENTS_PULL_MODE, DOCUMENT_ANALYSIS, IMAGE_ANALYSIS, VIDEO_CONTEXT } from './attachmentPrompts.ts'

/**
 * Stands outside the table, so the user cannot replace it on its own. The builder swaps the first
 * "[1]" for the number of the first source: a list that begins with "## SOURCE 4" turns the
 * example into "[4]". The literal "[1]" has to stay in the text for that to work.
 */
export const CITATION_INSTRUCTIONS = `Cite the sources that you use: put the number of the source in square brackets, such as [1], right after the statement that it supports. Cite only sources from the list, and never a source that you did not use.`

/**
 * Without citations the first placeholder becomes an empty string. The sources go in during the
 * same pass, so words in braces within a fetched page are not filled.
 */
const REAL_TIME_DATA = `Answer the user's query from the following sources, which were just fetched from the web. Prefer them to what you remember when the two differ. Say so when they do not answer the query.

{VORN_CITE_PROMPT_SUFFIX}

{VORN_REAL_TIME_DATA}`

/**
 * The conversation comes last, after the instructions; a test expects it directly below the "#
 * INPUT:" heading.
 */
const TITLE = `# IDENTITY and PURPOSE
You are an expert content summariser. You turn a conversation into a simple, succinct one-line title that captures its essence.

# STEPS
- Read the whole conversation and find what it is about.
- Write a single title of 10 to 15 words that is simple and easy to understand.

# OUTPUT INSTRUCTIONS
- Output plain text only: no special characters and no Markdown. This is very important.
- Output nothing but the title: no additional information, no quotes.

# INPUT:

{INPUT}`

const CONTEXT_SUMMARY = `# IDENTITY and PURPOSE
You are an expert content summariser. You take content in and output a Markdown summary in the format below. Think step by step about how to reach the best result.

# OUTPUT SECTIONS
- Combine all of your understanding of the content into a single, 20-word sentence in a section called ONE SENTENCE SUMMARY:.
- Output the 10 most important points of the content, each with no more than 15 words, in a section called MAIN POINTS:.
- Output the 5 best takeaways from the content in a section called TAKEAWAYS:.

# OUTPUT INSTRUCTIONS
- Follow this format, and write human-readable Markdown only.
- Use numbered lists, not bullets.
- Give no warnings or notes.
- Do not repeat items, and do not begin two items with the same words.

# INPUT:

{INPUT}`

/**
 * The filled text follows the system prompt after a blank line, or stands alone when that prompt
 * is empty.
 */
const SUMMARY_ATTACHMENT = `Use the following context summary to refine the answer and provide the user with the most relevant information. You must use the context summary to answer the user's query in the best way possible. Use an unbiased and journalistic tone in your response. Do not repeat the text. This is very important.

{SUMMARY}`

/**
 * Has no placeholder, because the builder puts the chunks on the line below. It is the last
 * choice, after the user's own text and the prefix that the caller may pass.
 */
const KNOWLEDGE_STACK = `Following is the knowledge stack content that you can use to answer the user's query. You must use this content to answer the user's query in the best way possible. Use an unbiased and journalistic tone in your response. Do not repeat the text. This is very important.`

/**
 * The persona's name is filled in at both places. The crew arrives as lines such as "- Ada",
 * trimmed and without blanks or repeats; if no name is left, the list holds the current persona
 * alone.
 */
const CREW_BACKGROUND = `You are {CURRENT_PERSONA}, one member of a crew that answers the user together. The crew:
{CREW_PERSONAS}

Answer only as {CURRENT_PERSONA}, from your own role and in your own voice. The other members speak for themselves: build on what they said where it helps, and neither repeat nor imitate them.`

/**
 * The sample pair {"key": "…"} is left alone by filling, since quotes and spaces are not word
 * characters; only the role and the message text are replaced.
 */
const MEMORY_EXTRACTION = `Turn the message below into one memory about the user that will help in later conversations. Keep what lasts (facts, preferences, decisions, names, dates) and leave out small talk.

Return one JSON object and nothing else, with these keys:
- "type": "note" for plain text, "structured" when the message mostly holds values with names
- "title": a short name for the memory
- "summary": one sentence
- "detail": everything worth keeping, as text; empty when the pairs say it all
- "pairs": for "structured" a list of {"key": "…", "value": "…"}; for "note" an empty list

Role of the author: {MESSAGE_ROLE}

Message:
{MESSAGE_TEXT}`

/**
 * Both values go in together, so a description that itself contains "{ICONS}" keeps those letters
 * and does not receive the list.
 */
const ICON_FINDER = `Choose the icon that fits a description best. Each line of the list holds an icon code, "|" and what the icon shows.

Description: {INPUT}

Icons:
{ICONS}

Answer with exactly one icon code from the list, unchanged, and nothing else.`

const LIVE_CONTEXT = `Use the following live data to answer the user's query. It was fetched just now and is more current than what you remember.

{CONTENT}`

/**
 * The date has the form of toDateString, such as "Thu Jan 01 1970". A wish of the caller is added
 * as a further line below this text.
 */
const WEB_QUERY = `Write the one web search query that finds what is needed to answer the user request below. Today is {DATE}.
The query must stand on its own: replace words such as "it" or "there" by what they mean in the conversation. Use the language of the request, no quotes and no explanation.
Answer with the query alone, on one line.`

/**
 * Sent as it stands: its builder fills nothing, so a word in braces here would reach the model
 * literally. The same holds for the structured query below.
 */
const KNOWLEDGE_QUERY = `Write the one search query that finds what is needed to answer the user request in a collection of the user's own documents. The query must stand on its own: replace words such as "it" or "there" by what they mean in the conversation. Answer with the query alone, on one line.`

const STRUCTURED_QUERY = `Answer with one JSON object that has these five keys:
1. synthesizedQuery: a search query that suits a collection of documents.
2. userQueryKeywords: the 6 to 8 main keywords of the user's query.
3. synthesizedQueryKeywords: the 6 to 8 main keywords of your own query.
4. contentContext: "fullContent" for summaries, thorough analyses and requests for a whole document or everything about a subject; "chunks" for single questions and facts.
5. documentReferences: the names of documents, files, videos and notes that the user mentions; empty when there are none.`

/** The program's own instructions to models. Words in braces are filled in when a prompt is built. */
const texts = {
  rtdContext: REAL_TIME_DATA,
  rtdSynthesize: WEB_QUERY,
  titleGeneration: TITLE,
  iconFinder: ICON_FINDER,
  contextSummaryShield: CONTEXT_SUMMARY,
  contextShieldSummaryAttach: SUMMARY_ATTACHMENT,
  youtubeAttachments: VIDEO_CONTEXT,
  attachmentsImageAnalysis: IMAGE_ANALYSIS,
  attachmentsDocumentAnalysis: DOCUMENT_ANALYSIS,
  attachmentsPullMode: ATTACHMENTS_PULL_MODE,
  crewModeBackground: CREW_BACKGROUND,
  userPersonaMemoryGeneration: MEMORY_EXTRACTION,
  knowledgeStackContext: KNOWLEDGE_STACK,
  knowledgeStackSynthesize: KNOWLEDGE_QUERY,
  knowledgeStackStructured: STRUCTURED_QUERY,
  liveContextDefault: LIVE_CONTEXT,
}

/**
 * These ids are also part of the keys under which the user's texts are stored, so renaming one
 * would leave an existing replacement unread.
 */
export type BuiltInPromptId = keyof typeof texts

export interface CustomizablePrompt { id: BuiltInPromptId, defaultPrompt: string, allowCustomization: boolean }

/** Every prompt that the user may replace, in the order of the list that offers them. */
export const CUSTOMIZABLE_PROMPTS_CONFIG = Object.fromEntries(
  Object.entries(texts).map(([id, defaultPrompt]) => [id, { id, defaultPrompt, allowCustomization: true }]),
) as Record<BuiltInPromptId, CustomizablePrompt>

/**
 * Object.hasOwn accepts only the table's own keys; the `in` operator would also let inherited
 * names such as "toString" pass.
 */
export const isValidCustomPromptId = (id: unknown): id is BuiltInPromptId => typeof id === 'string' && Object.hasOwn(texts, id)
