/**
 * Holds the prompt templates for attachments and the fixed protocol for fetching them through
 * tools. The first four templates are defaults that the user may replace, and each ends in a
 * placeholder that a prompt builder fills with the actual context. The protocol is put together
 * from a list of rules once, when the module loads, and has no placeholder. The builder for pull
 * mode appends it after the filled template, so replacing that template does not remove the tool
 * names or the marker syntax.
 */
export const VIDEO_CONTEXT = `You have been provided the following one or multiple YouTube info with transcripts. You can use this additional information to answer the user's query in the best way possible. Do not mention any fields provided to you directly but only use the information to answer. Do not say anything like look at the channel name or the video title.
YouTube info with transcripts:
{INPUT}`

/**
 * The braces around the JSON sample survive filling, because the builder's pattern matches only
 * word characters between two braces, as in {INPUT}. When the user's replacement has no {INPUT},
 * the builder adds the context at the end under the label "Image context:", so the model still
 * receives it.
 */
export const IMAGE_ANALYSIS = `You analyse an image attachment. Inspect the image itself, not only the file's metadata, and describe what is visible: the key subjects, the scene and its context, notable objects, any visible text or signage, and other meaningful details.

Return STRICT JSON only (no markdown, no prose outside JSON).
{
  "shortDescription": "one concise sentence",
  "longDescription": "2 to 6 sentences on what is visible",
  "tags": ["3 to 8 specific descriptive tags"]
}

Image context:
{INPUT}`

/**
 * Asks for the same three keys as the image prompt. Two of them, shortDescription and tags, are
 * the metadata that the pull-mode text searches first, which is why the rules here insist on
 * concrete topics and rule out generic tags. A replacement without {INPUT} gets the context
 * appended under "Document context:".
 */
export const DOCUMENT_ANALYSIS = `Analyze the provided document context and return STRICT JSON only.
{
  "shortDescription": "one clear sentence on what the content is mostly about",
  "longDescription": "4 to 8 sentences on the core substance, key claims and facts, entities and outcomes",
  "tags": ["5 to 12 specific topical tags"]
}

Rules:
- Do not restate only the title or the file name.
- Summarise what the content says, not its metadata labels.
- Prefer concrete topics and entities to generic words.
- Write tags in lower case, specific and useful for finding the document again.
- Avoid generic tags such as document, file, summary, info, content, data.
- Plain text only, no Markdown.

Document context:
{INPUT}`

/**
 * A replacement that is empty or only white space counts as none, and this text serves. One
 * without {METADATA} gets the metadata appended under its own label.
 */
export const ATTACHMENTS_PULL_MODE = `You are in dynamic pull mode for attachments. For every query, first look for relevant attachments by topic or entity in the attachment metadata (title, tags, shortDescription). Fetch full content only when it is needed.
{METADATA}`

/**
 * The position in this array becomes the number in the protocol: index 0 is printed as "1. Before
 * you retrieve anything…". Order matters beyond the numbering, since some rules lean on the one
 * before them: "That tool returns…" means the folder list tool of the preceding rule, and "It is
 * needed when…" means the read call. Moving one of these alone would change what it refers to. The
 * last entry spans several lines, and its unnumbered lines are the sample of the markers, so it
 * closes the list.
 */
const RULES = [
  'Before you retrieve anything, extract the topic and entity terms of the query together with close variants: singular and plural, synonyms, related terms.',
  'Example: for "kingfisher" also look for the names of related species and for "bird".',
  'For a topical query that attachments could help with, even when the user did not ask for them, call __VORN_attachments_folders_list first.',
  'Use the folder summaries to choose folders, then call __VORN_attachments_folder_list for those folder ids only.',
  'That tool returns lightweight metadata (title, tags, shortDescription): rank it by overlap with the query terms.',
  'Search across all kinds of attachments (images, videos, documents, web pages, YouTube links) and keep the smallest relevant set.',
  'Answer from the lightweight metadata when it clearly matches.',
  'Call __VORN_attachments_read only when it is needed.',
  'It is needed when metadata is ambiguous, conflicting or insufficient, for verification, when the user explicitly asks for depth, or for detailed visual or file analysis.',
  'When the folder tools do not serve, fall back to __VORN_attachments_list before any read.',
  'Retrieve in this order: folder summary, folder file metadata, attachment longDescription, file content.',
  'Keep the context small: do not fetch longDescription for likely matches.',
  'Request "includeDataUrl=true" only when detailed image inspection is truly required.',
  'Use only data that the tools returned and never invent the contents of an attachment.',
  'Cite the titles of the attachments that informed the answer.',
  'Answer the question first; images and videos support the answer by default.',
  'Give detailed visual analysis only when the user asks for it.',
  'Include relevant visuals as supplements, also in text answers.',
  'Keep the media arrays empty when no visual is relevant.',
  'A direct answer is allowed when the metadata suffices.',
  'Never output raw HTML image or video tags.',
  'The application renders the selected visuals itself.',
  'If any attachment informed the answer, the first non-empty line must be: SOURCE_IDS_USED: [id1, id2, id3]',
  'For inline rendering of images and videos, add the line: VORN_MEDIA_IDS: [mediaId1, mediaId2]',
  'For documents, add the line: VORN_DOCUMENT_IDS: [documentId1, documentId2]. Empty arrays are allowed in both.',
  'Put image and video ids into VORN_MEDIA_IDS whenever visuals served as evidence or supplement.',
  'Put txt, md, pdf and doc ids into VORN_DOCUMENT_IDS when they support the answer.',
  'Write no separate section about visual references unless the user asks for one, and mention visuals only briefly.',
  'To place a visual inline, write the marker [[VORN_MEDIA:mediaId1,mediaId2]] at the point where it should appear.',
  'To place document chips inline, write [[VORN_DOCS:documentId1,documentId2]].',
  'A media marker goes right after the paragraph that it supports.',
  `Syntax of each line:
SOURCE_IDS_USED: [att_1, att_img_1]
VORN_MEDIA_IDS: [att_img_1]
VORN_DOCUMENT_IDS: [att_1]
Example of a body:
The first sentence of the answer.
[[VORN_MEDIA:att_img_1]]
The next sentence of the answer.`,
]

/** Always follows the text above, also when the user has replaced it: the program reads the markers that it asks for. */
export const ATTACHMENTS_PULL_MODE_PROTOCOL = `<ATTACHMENTS_PULL_MODE_PROTOCOL>
DYNAMIC_ATTACHMENTS_ACTIVE=true
TOOLS_AVAILABLE=__VORN_attachments_folders_list,__VORN_attachments_folder_list,__VORN_attachments_list,__VORN_attachments_read

Required behavior:
${RULES.map((rule, index) => `${index + 1}. ${rule}`).join('\n')}
</ATTACHMENTS_PULL_MODE_PROTOCOL>`
