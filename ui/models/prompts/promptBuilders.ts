import type { BuiltInPromptId } from './builtInPrompts.ts'
import { ATTACHMENTS_PULL_MODE_PROTOCOL } from './attachmentPrompts.ts'
import { CITATION_INSTRUCTIONS, CUSTOMIZABLE_PROMPTS_CONFIG } from './builtInPrompts.ts'
import { getActiveCustomPrompt } from './customPrompts.ts'

/** Fills all placeholders at once: braces within a value, such as a web page, stay as they are. */
const fill = (template: string, values: Record<string, string>) => template.replace(/\{\w+\}/g, name => values[name] ?? name)

const templateOf = async (id: BuiltInPromptId) => await getActiveCustomPrompt(id) || CUSTOMIZABLE_PROMPTS_CONFIG[id].defaultPrompt

/** Where the user's own text has no such placeholder, the value goes to its end. */
function fillOrAppend(template: string, placeholder: string, value: string, label: string) {
  return template.includes(placeholder) ? fill(template, { [placeholder]: value }) : `${template.trim()}\n\n${label}\n${value}`
}

export async function buildRTDContextPrompt(sources: string, includeCitations = true): Promise<string> {
  return fill(await templateOf('rtdContext'), {
    // The list may begin with a higher number, and has no [1] then.
    '{VORN_CITE_PROMPT_SUFFIX}': includeCitations ? CITATION_INSTRUCTIONS.replace('[1]', `[${/^## SOURCE (\d+)/.exec(sources)?.[1] ?? 1}]`) : '',
    '{VORN_REAL_TIME_DATA}': sources,
    '{real_time_data}': sources,
  })
}

/** Asks for the query of a web search; the caller may add a wish. */
export async function buildWebQueryPrompt(wish = ''): Promise<string> {
  const prompt = fill(await templateOf('rtdSynthesize'), { '{DATE}': new Date().toDateString() })
  return wish.trim() ? `${prompt}\nTake this into account: ${wish.trim()}` : prompt
}

/** Asks for the query of a search in the user's own documents. */
export const buildKnowledgeQueryPrompt = () => templateOf('knowledgeStackSynthesize')

/** Asks for a query in the user's documents, together with what to look for and how much of it. */
export const buildStructuredQueryPrompt = () => templateOf('knowledgeStackStructured')

/** Lets the model tell the user why there is no real-time data. */
export function buildRTDErrorPrompt(providerName: string, errorText: string): string {
  if (providerName.toLowerCase() === 'pellore') {
    return `An error occurred while fetching Real Time Data
Explain this to the user in simple words. Either the model failed to synthesise the search query or, much more likely, the selected search engine returned no results. Suggest another search engine provider, and recommend an API key for the service.`
  }
  return `An error occurred while fetching real-time data from "${providerName}".
The error: ${errorText}

First explain the error in simple, user-friendly words. Where it concerns quotas or API keys, add a suggestion, for instance to check the service's API key.
Then add a section for debugging with the raw error. Reply in exactly this shape:

---
**An error occurred while fetching data from ${providerName}**
Your explanation
---
<details>
<summary>Debugging Information</summary>

\`\`\`
${errorText}
\`\`\`

</details>`
}

export async function buildTitleGenerationPrompt(conversation: string): Promise<string> {
  return fill(await templateOf('titleGeneration'), { '{INPUT}': conversation })
}

export async function buildIconFinderPrompt(description: string, icons: string): Promise<string> {
  return fill(await templateOf('iconFinder'), { '{INPUT}': description, '{ICONS}': icons })
}

export async function buildContextSummaryShieldPrompt(conversation: string): Promise<string> {
  return fill(await templateOf('contextSummaryShield'), { '{INPUT}': conversation })
}

/** The summary of what a context shield hides, after the system prompt. */
export async function buildContextShieldSummaryAttachPrompt(systemPrompt: string, summary: string): Promise<string> {
  const attachment = fill(await templateOf('contextShieldSummaryAttach'), { '{SUMMARY}': summary })
  return systemPrompt ? `${systemPrompt}\n\n${attachment}` : attachment
}

export async function buildYouTubeAttachmentsPrompt(videoInformation: string): Promise<string> {
  return fill(await templateOf('youtubeAttachments'), { '{INPUT}': videoInformation })
}

export async function buildImageAnalysisPrompt(context: string): Promise<string> {
  return fillOrAppend(await templateOf('attachmentsImageAnalysis'), '{INPUT}', context, 'Image context:')
}

export async function buildDocumentAnalysisPrompt(context: string): Promise<string> {
  return fillOrAppend(await templateOf('attachmentsDocumentAnalysis'), '{INPUT}', context, 'Document context:')
}

export async function buildAttachmentsPullModePrompt(metadata: string): Promise<string> {
  const own = await getActiveCustomPrompt('attachmentsPullMode')
  const template = own?.trim() ? own : CUSTOMIZABLE_PROMPTS_CONFIG.attachmentsPullMode.defaultPrompt
  return `${fillOrAppend(template, '{METADATA}', metadata, 'Available attachment metadata:').trim()}\n\n${ATTACHMENTS_PULL_MODE_PROTOCOL}`
}

export async function buildCrewModeBackgroundPrompt(
  { currentPersonaName, crewPersonaNames }: { currentPersonaName: string, crewPersonaNames: string[] },
): Promise<string> {
  const current = currentPersonaName.trim() || 'Unnamed Persona'
  const names = [...new Set(crewPersonaNames.map(name => name.trim()).filter(Boolean))]
  return fill(await templateOf('crewModeBackground'), {
    '{CURRENT_PERSONA}': current,
    '{CREW_PERSONAS}': (names.length > 0 ? names : [current]).map(name => `- ${name}`).join('\n'),
  })
}

export async function buildUserPersonaMemoryPrompt({ messageRole, messageText }: { messageRole: string, messageText: string }): Promise<string> {
  return fill(await templateOf('userPersonaMemoryGeneration'), { '{MESSAGE_ROLE}': messageRole, '{MESSAGE_TEXT}': messageText })
}

/** The user's own heading comes before that of the stacks. */
export async function buildKnowledgeStackContextPrompt(chunks: string, promptPrefix?: string): Promise<string> {
  const own = (await getActiveCustomPrompt('knowledgeStackContext'))?.replaceAll('{CONTENT}', '')
  return `${own || promptPrefix || CUSTOMIZABLE_PROMPTS_CONFIG.knowledgeStackContext.defaultPrompt}\n${chunks}\n`
}
