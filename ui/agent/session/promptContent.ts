import type { ACPSessionInfo, SendPromptRequest, UserPersonaMemoryPayload } from '#shared/channels/agents.ts'
import type { UserPersonaContext } from '#ui/chat/request/requestContext.ts'
import type { AttachmentPromptParts } from '#ui/chat/request/requestSteps.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import { takesCommandsLast } from '#shared/agents/agentIds.ts'
import { formsOf } from '#ui/chat/quickCommands/useTypedSign.ts'
import { nameCalled } from '#ui/chat/request/userMessage.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { logError } from '#ui/core/log/log.ts'
import { answerOf } from '#ui/core/room.ts'
import { fetchAttachmentsByIds } from '#ui/data/attachments/attachments.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { fullWorkspaceAttachmentsPath } from '#ui/data/workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { cutText } from '#ui/models/call/refusals/shortenPrompt.ts'
import { useSkillsStore } from '#ui/prompts/skills/store/skillsStore.ts'
import { listingOf } from '../composer/workspaceFiles.ts'
import { personaLines } from './personaLines.ts'
import { dataOfReply } from './storedTurn.ts'

type PromptCapabilities = NonNullable<ACPSessionInfo['promptCapabilities']>

export interface PromptPersona { context: UserPersonaContext, memory?: UserPersonaMemoryPayload }

/** Who the user is in a split, read anew for each prompt. */
export async function findPromptPersona(splitId: string): Promise<PromptPersona | undefined> {
  const found = await answerOf('findUserPersona')?.(splitId).catch(error => void logError('[agentMode] The user persona could not be read', error))
  if (!found)
    return undefined
  const { context, detailsById } = found
  const titlesById = Object.fromEntries((context.memoryMetadata ?? []).flatMap(({ id, title }) => title ? [[id, title]] : []))
  return { context, ...Object.keys(detailsById).length > 0 && { memory: { detailsById, titlesById } } }
}

/** A longer log would drive out what the agent knows, and go along with each later request. */
const MOST_CHARACTERS = 400_000
/** Files from before must leave room for the prompt. */
const MOST_EARLIER_CHARACTERS = 200_000
const MOST_EARLIER_PICTURES = 10

function endOf(text: string, length: number): string {
  return text.length > length ? `[This was given earlier. Only its end follows.]\n${text.slice(-length).toWellFormed()}` : text
}

/** PDFs and the like are stored as text under their old names, by which the agents' file tools would take them for broken ones. */
async function findPlaces(attachments: AttachmentReference[], attachmentsPath: string): Promise<{ name: string, path: string }[]> {
  const folder = await requireDesktopApi().sendAndReceive('workspaceStorage:resolvePath', { path: attachmentsPath })
  const rows = (await fetchAttachmentsByIds(attachments.map(({ id }) => id))).unwrap()
  return rows.map(({ name, fileId }) => ({ name, path: `${folder}/${fileId}` }))
}

/** Where the agent finds the rest of what was cut. */
async function tellPlaces(attachments: AttachmentReference[], attachmentsPath: string): Promise<string> {
  const places = await findPlaces(attachments, attachmentsPath)
  return [
    'Where content is truncated, read the rest from the file itself with a shell command. Documents are plain text there, whatever their names end with:',
    ...places.map(({ name, path }) => `${name}: ${path}`),
  ].join('\n')
}

function toBlock(kind: string, text: string, { embeddedContext }: PromptCapabilities) {
  return embeddedContext
    ? { type: 'resource', resource: { uri: `vorn://attachments/${kind}`, mimeType: 'text/plain', text } }
    : { type: 'text', text }
}

/** What goes along with a prompt. */
interface Blocks { texts: unknown[], pictures: unknown[], parts?: AttachmentPromptParts }

async function buildBlocks(
  attachments: AttachmentReference[],
  capabilities: PromptCapabilities,
  signal: AbortSignal,
  isEarlier = false,
): Promise<Blocks> {
  const { image, embeddedContext } = capabilities
  const slug = useWorkspacesStore().activeWorkspace?.slug
  if (attachments.length === 0 || !slug)
    return { texts: [], pictures: [] }
  const build = answerOf('buildAttachmentPromptParts')
  const attachmentsPath = fullWorkspaceAttachmentsPath(slug)
  const parts = await build?.(attachments, attachmentsPath, signal) ?? {}
  const { filePart, webpagePart, youTubeLinkPart, imageParts = [] } = parts
  const isCut = !isEarlier && [filePart, webpagePart, youTubeLinkPart].some(whole => whole && whole.length > MOST_CHARACTERS)
  const places = isCut ? await tellPlaces(attachments, attachmentsPath) : undefined
  const texts = [['documents', filePart], ['webpages', webpagePart], ['youtube', youTubeLinkPart], ['places', places]].flatMap(([kind, whole]) =>
    whole ? [toBlock(kind!, isEarlier ? cutText(whole, MOST_EARLIER_CHARACTERS, endOf) : cutText(whole, MOST_CHARACTERS), capabilities)] : [],
  )
  const pictures = (isEarlier ? imageParts.slice(-MOST_EARLIER_PICTURES) : imageParts).map(({ image: data, mediaType: mimeType = 'image/png' }, index) => {
    if (image)
      return { type: 'image', data, mimeType }
    return embeddedContext
      ? { type: 'resource', resource: { uri: `vorn://attachments/images/${index + 1}`, mimeType, blob: data } }
      : { type: 'text', text: '[The user has attached a picture, which this agent cannot see.]' }
  })
  return { texts, pictures, parts }
}

/** OpenCode joins a command and all texts beside it to one line, and runs what stands in that between "!`" and "`". So the agent is told only where the files are, without titles that others have written. A path behind "@" is read at once, but ends at the first space, and a stored PDF would go on as a broken one. */
async function nameFiles(attachments: AttachmentReference[]): Promise<Blocks> {
  const slug = useWorkspacesStore().activeWorkspace?.slug
  if (attachments.length === 0 || !slug)
    return { texts: [], pictures: [] }
  const places = await findPlaces(attachments, fullWorkspaceAttachmentsPath(slug))
  const text = [
    '\n\nThe user has attached these files. Read what you do not see yet: pictures with your tool for files, all others with a shell command. They are plain text, whatever their names end with.',
    // An "@" within a name would lead to another file, such as one of the project's.
    ...places.map(({ path }) => path.replace(/\B@(?=[^/]*$)/g, '')).map(path => /\s|\.pdf$/i.test(path) ? `"${path}"` : `@${path}`),
  ].join('\n')
  return { texts: [{ type: 'text', text: text.replaceAll('`', '') }], pictures: [] }
}

/** A missing skill is no reason to hold a prompt back. */
async function findSkills(agentId: string): Promise<string | undefined> {
  const skills = useSkillsStore()
  return (await skills.loadSkills()).unwrap(() => skills.getEnabledSkillsXml({ agentId }), () => undefined)
}

/** An agent knows its commands only at the very beginning of a prompt. */
function isCommand(prompt: string, { availableCommands }: ACPSessionInfo): boolean {
  const [word] = prompt.trimStart().split(/\s/, 1)
  return availableCommands.some(({ name }) => formsOf('/').some(sign => word === sign + name))
}

const WIDE_MENTION = new RegExp(`(?<=^|\\s)${formsOf('@')[1]}(\\S+)`, 'g')

/** Agents also read files that were named by hand, but only behind a narrow "@". Other words behind a wide one stay as they are. */
function withNarrowMentions(prompt: string, { workspacePath }: ACPSessionInfo): string {
  const files = listingOf(workspacePath)?.files ?? []
  return prompt.replace(WIDE_MENTION, (text, path) => files.some(({ relativePath }) => relativePath === path) ? `@${path}` : text)
}

/** Whether one of the prompts so far has brought the user's skills along. Commands go without them, what failed may never have come, and what was said outside the program has no folder. */
export function hasHeardOfSkills(lineage: readonly MessageNode[], session: ACPSessionInfo): boolean {
  return lineage.some((node, index) =>
    dataOfReply(node) && node.extras?.agentModeWorkspacePath !== undefined && node.extras.status !== 'error'
    && !isCommand(getMessageContentText(lineage[index - 1]?.content), session),
  )
}

/** OpenCode takes all that begins with a slash for a command, and answers nothing to one that it does not know. It tells its commands only a moment after a session has begun; until then a path has a second slash. */
function hidePath(prompt: string, { agentId, availableCommands }: ACPSessionInfo): string {
  const mayBeCommand = availableCommands.length === 0 && !/^\s*\/\S*\//.test(prompt)
  return agentId === 'opencode' && /^\s*\//.test(prompt) && !mayBeCommand ? `\u200B${prompt}` : prompt
}

interface PromptParts {
  prompt: string
  /** The part of the conversation that the session does not know. */
  earlier?: string
  earlierFiles?: AttachmentReference[]
  attachments: AttachmentReference[]
  session: ACPSessionInfo
  persona?: PromptPersona
  /** The agent has not heard of the user's skills yet. */
  isFirst: boolean
  signal: AbortSignal
}

/** All that the agent gets with what the user has written. */
export async function buildPromptRequest(
  { prompt, earlier, earlierFiles = [], attachments, session, persona, isFirst, signal }: PromptParts,
): Promise<SendPromptRequest> {
  const { agentId } = session
  const standsAlone = isCommand(prompt, session)
  const text = withNarrowMentions(prompt, session)
  const skills = isFirst && !standsAlone ? await findSkills(agentId) : undefined
  const who = persona && !standsAlone ? personaLines(persona, session.hasMemoryTool).join('\n') : undefined
  const words = standsAlone ? `/${text.trimStart().slice(1)}` : hidePath([earlier, skills, who, text].filter(Boolean).join('\n\n'), session)
  // OpenCode carries out its commands before it has told them.
  const isOneLine = agentId === 'opencode' && /^\s*\//.test(words)
  const isLast = standsAlone && takesCommandsLast(agentId)
  // Gemini loses pictures that come with embedded files, and Claude's adapter puts these behind a command: there the files are texts.
  const capabilities = { ...session.promptCapabilities, ...(agentId === 'gemini' || isLast) && { embeddedContext: false } }
  const filesBefore = standsAlone || isOneLine ? [] : earlierFiles.filter(earlier => !attachments.some(({ id }) => id === earlier.id))
  const [before, own] = await Promise.all([
    buildBlocks(filesBefore, capabilities, signal, true),
    isOneLine ? nameFiles(attachments) : buildBlocks(attachments, capabilities, signal),
  ])
  const names = nameCalled(prompt, own.parts, before.pictures.length)
  const blocks = [...before.texts, ...before.pictures, ...own.texts, ...names ? [toBlock('names', names, capabilities)] : [], ...own.pictures]
  return {
    sessionId: session.id,
    ...isLast && blocks.length > 0
      ? { prompt: 'The user has attached files to the command that follows them.', attachments: [...blocks, { type: 'text', text: words }] }
      : { prompt: words, ...blocks.length > 0 && { attachments: blocks } },
    ...session.hasMemoryTool && persona?.memory && { userPersonaMemory: persona.memory },
  }
}
