/*
 * Tells the model about the project and the user. One step reads names and description from the
 * projects around the conversation into `projectContext`; a later one turns this, the attachments
 * and the user's persona into tagged lines and adds them to the system message. The later step
 * does nothing without a `projectContext`, so the first must run before it unless the caller
 * brings one. For a model without tools, the line that names the memory tool can afterwards be
 * swapped for the memories themselves.
 */
import type { ImagePart, ModelMessage } from 'ai'
import type { MiddlewareContext, ProjectContext, UserPersonaContext } from './requestContext.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { logDebug, logWarn } from '#ui/core/log/log.ts'
import { answerOf } from '#ui/core/room.ts'
import { USER_PERSONA_MEMORY_TOOL } from '#ui/models/call/internalToolNames.ts'

/**
 * Only a default: `instructions` that the context already has take its place in the merge below.
 */
const PROJECT_INSTRUCTIONS = 'Use the following project specific context to help the assistant understand the context of the conversation. Do not mention project context directly in the output. Only use it to understand the context of the conversation.'
const ATTACHMENT_INSTRUCTIONS = 'Use the following attachment context to help the assistant understand the context of the conversation. Do not mention attachments directly in the output. Only use them to understand the context of the conversation.'
const USER_PERSONA_INSTRUCTIONS = 'Use the following user persona context to personalize responses. Keep this context lightweight and only retrieve detailed memory data when needed.'

/** Names the projects that the conversation lies in. */
export function middlewareStreamingMetaCollector(context: MiddlewareContext): MiddlewareContext {
  logDebug('middlewareStreamingMetaCollector: Running')
  const { conversationLineage, extraContext } = context
  if (!Array.isArray(conversationLineage)) {
    logWarn('middlewareStreamingMetaCollector: conversationLineage is not an array', conversationLineage)
    return context
  }
  // The last entry is the project nearest to the conversation. Nameless entries are skipped for
  // the name, but the description still comes from the very last entry.
  const projectLineageNames = conversationLineage.map(({ name }) => name).filter(Boolean)
  const collected: ProjectContext = {
    instructions: PROJECT_INSTRUCTIONS,
    projectName: projectLineageNames.at(-1),
    projectDescription: conversationLineage.at(-1)?.description,
    projectLineageNames,
  }
  logDebug(
    'middlewareStreamingMetaCollector: following info from lineage are available for context. Project Name: %s Project Description: %s',
    collected.projectName,
    collected.projectDescription,
  )
  // Spread last, so what the context already holds wins over what was collected here, even a key
  // that is set to undefined.
  return { ...context, extraContext: { ...extraContext, projectContext: { ...collected, ...extraContext.projectContext } } }
}

/**
 * Gives a list to be spread: a missing or empty text adds no line at all instead of an empty tag.
 */
const tag = (name: string, text: string | null | undefined) => text ? [`<${name}>${text}</${name}>`] : []

/** Who the user is, as a model is told. */
export function userPersonaLines(persona: UserPersonaContext): string[] {
  // One line for each memory, without the fields that are missing or empty: id 7, title Tea and
  // the tags a and b give `- id=7 | title=Tea | tags=a, b`.
  const memories = (persona.memoryMetadata ?? []).map(({ id, title, summary, tags, priority, updatedAt }) => `- ${[
    `id=${id}`,
    `title=${title}`,
    summary && `summary=${summary}`,
    tags?.length && `tags=${tags.join(', ')}`,
    priority && `priority=${priority}`,
    updatedAt && `updatedAt=${updatedAt}`,
  ].filter(Boolean).join(' | ')}`)
  return [
    USER_PERSONA_INSTRUCTIONS,
    '<USER_PERSONA_CONTEXT>',
    ...tag('USER_NAME', persona.name),
    ...tag('USER_DESCRIPTION', persona.description),
    ...memories.length > 0 ? ['<USER_MEMORY_METADATA>', ...memories, '</USER_MEMORY_METADATA>'] : [],
    ...tag('USER_MEMORY_RETRIEVAL_TOOL', persona.retrievalToolName),
    '</USER_PERSONA_CONTEXT>',
  ]
}

/** For a model that takes no tools: all that is remembered, in place of the tool that fetches it. */
export function withMemoryDetails(messages: ModelMessage[], detailsById: Record<string, string>): ModelMessage[] {
  // Built by the same helper as in `userPersonaLines`, because the line must match character for
  // character. If the persona names another tool or none, nothing is replaced and the details are
  // not told.
  const [toolLine] = tag('USER_MEMORY_RETRIEVAL_TOOL', USER_PERSONA_MEMORY_TOOL)
  const details = ['<USER_MEMORY_DETAILS>', ...Object.entries(detailsById).map(([id, text]) => `- id=${id} | ${text}`), '</USER_MEMORY_DETAILS>'].join('\n')
  // The replacement is a function so that `$&` or `$1` in a memory stays plain text; in a string,
  // `replace` would read them as patterns.
  return messages.map(message => message.role === 'system' ? { ...message, content: message.content.replace(toolLine!, () => details) } : message)
}

async function buildProjectAttachmentsContext(
  { projectAttachments, attachmentsPath }: ProjectContext,
  signal?: AbortSignal,
): Promise<{ lines: string[], pictures: ImagePart[] }> {
  // Files without a path cannot be looked up, so the room is not asked at all.
  if (!projectAttachments?.length || !attachmentsPath)
    return { lines: [], pictures: [] }
  const build = answerOf('buildAttachmentPromptParts')
  // If no one offers this answer, the result is an empty object, which ends as no lines and no
  // pictures.
  const { filePart, webpagePart, youTubeLinkPart, imageParts: pictures = [] } = await build?.(projectAttachments, attachmentsPath, signal) ?? {}
  // Only undefined drops out; an empty text still counts as a part and brings the instructions
  // along.
  const parts = [filePart, webpagePart, youTubeLinkPart].filter(part => part !== undefined)
  return { lines: parts.length > 0 ? [ATTACHMENT_INSTRUCTIONS, '<PROJECT_ATTACHMENTS>', ...parts, '</PROJECT_ATTACHMENTS>'] : [], pictures }
}

function projectLines(project: ProjectContext, attachmentLines: string[]): string[] {
  const { instructions, projectName, projectDescription, projectLineageNames = [] } = project
  // Attachments are told even if the project itself is not; they then stand without the project's
  // tags around them.
  if (!project.includeProjectContext)
    return attachmentLines
  logDebug(
    'middlewareStreamingProjectAttachmentsCollector: following info from lineage will be used for context. Project Name: %s Project Description: %s Instructions: ',
    projectName,
    projectDescription,
    instructions,
  )
  // The lineage gets a line from two names on, as in Platform>Ingest; a single name would only
  // repeat PROJECT_NAME.
  return [
    ...instructions ? [instructions] : [],
    '<PROJECT_CONTEXT>',
    ...tag('PROJECT_NAME', projectName),
    ...tag('PROJECT_DESCRIPTION', projectDescription),
    ...projectLineageNames.length > 1 ? tag('PROJECT_LINEAGE_NAMES', projectLineageNames.join('>')) : [],
    ...attachmentLines,
    '</PROJECT_CONTEXT>',
  ]
}

/** Tells the model who the user is and what the project is about. */
export async function middlewareStreamingProjectAttachmentsCollector(context: MiddlewareContext): Promise<MiddlewareContext> {
  logDebug('middlewareStreamingProjectAttachmentsCollector: Running')
  const { projectContext, userPersonaContext } = context.extraContext
  // This also leaves out the user's persona, which is told only together with a project context.
  if (!projectContext)
    return context
  const attached = await buildProjectAttachmentsContext(projectContext, context.signal)
  const lines = [
    ...userPersonaContext ? userPersonaLines(userPersonaContext) : [],
    ...projectLines(projectContext, attached.lines),
  ].join('\n')
  // A system message cannot hold pictures.
  const pictures: ModelMessage[] = attached.pictures.length > 0 ? [{ role: USER_ROLE, content: attached.pictures }] : []
  // Only the first system message is merged with the new lines; a further one would stay in the
  // list.
  const system = context.messages.find(({ role }) => role === 'system')
  // The existing prompt keeps its place before the new lines. With neither, the content is an
  // empty text, and the message is put in front all the same.
  const content = system?.content ? `${system.content as string}\n\n${lines}`.replace(/^\n+|\n+$/g, '') : lines
  return { ...context, messages: [{ role: 'system', content }, ...context.messages.filter(message => message !== system), ...pictures] }
}
