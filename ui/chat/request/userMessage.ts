import type { UserModelMessage } from 'ai'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { numbersById } from '../citations/citedSources.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { ExtraContext, ReplyContext } from './requestContext.ts'
import type { AttachmentPromptParts } from './requestSteps.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { additions, answerOf } from '#ui/core/room.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { substituteEnvVars } from '#ui/data/environments/substituteEnvVars.ts'
import { makeKnowledgeStackChunksPayload, makeRTDSourcesPayload } from './contextPayloads.ts'
import { isOfOther } from './scopedMessages.ts'

/** The stored searches whose results stand with a prompt. */
export interface PromptSearches { rtdId?: string, knowledgeStackChunksId?: string }

/** What holds for all prompts of a request. */
interface PromptsContext
  extends
  Pick<ExtraContext, 'crewContext' | 'knowledgeStacksContext'>,
  Partial<Pick<ReplyContext, 'combinedEnvVars' | 'attachmentsContext' | 'streamingNode'>>
{
  /** Whether what was found in these stacks may go along only without personal data. */
  mustBeScrubbed: (stackIds: string[]) => Promise<boolean>
  /** The numbers by which replies cite their sources. */
  numbers: ReturnType<typeof numbersById>
  /** The files of all prompts, whose pictures must be small enough together. */
  together: AttachmentReference[]
  signal?: AbortSignal
}

/** A prompt with all that goes along: its files, what was found for it, and what other rooms add. Nothing when all of this is empty. */
export async function userMessage(
  node: MessageNode,
  { attachments, drawings }: { attachments: AttachmentReference[], drawings: AttachmentReference[] },
  reply: MessageNode | undefined,
  { rtdId, knowledgeStackChunksId }: PromptSearches,
  { combinedEnvVars = [], attachmentsContext, crewContext, knowledgeStacksContext, streamingNode, signal, mustBeScrubbed, numbers, together }: PromptsContext,
): Promise<UserModelMessage | undefined> {
  const isOthers = reply !== undefined && isOfOther(reply, { crewContext })
  const stackIds = isOthers ? knowledgeStacksContext?.knowledgeStacksInfo?.knowledgeStackIds ?? [] : undefined
  const isAnswered = reply !== undefined && reply.id !== streamingNode?.id && rtdId !== streamingNode?.rtdId
  const attachmentsPath = attachmentsContext?.attachmentsPath
  const readFiles = (files: AttachmentReference[], onlyPictures: boolean) =>
    files.length > 0 && attachmentsPath ? answerOf('buildAttachmentPromptParts')?.(files, attachmentsPath, signal, { onlyPictures, together }) : undefined
  const [attached, drawn, ...texts] = await Promise.all([
    // In dynamic mode the model reads all but pictures by tools.
    readFiles(attachments, attachmentsContext?.mode === 'dynamic'),
    readFiles(drawings, true),
    makeRTDSourcesPayload(rtdId, { isAnswered, numbers }),
    makeKnowledgeStackChunksPayload(knowledgeStackChunksId, { mustBeScrubbed, stackIds }),
    // Live data stay with the member of a crew that they were fetched for.
    ...additions('userMessageTexts').map(textOf => textOf(node, signal, isOthers ? undefined : reply)),
  ])
  const prompt = substituteEnvVars(getMessageContentText(node.content), combinedEnvVars)
  const called = nameCalled(prompt, attached, drawn?.imageParts?.length)
  const parts = [...texts, attached?.filePart, attached?.webpagePart, attached?.youTubeLinkPart, called, prompt]
  const text = parts.filter(part => part?.trim()).join('\n\n')
  const images = [...drawn?.imageParts ?? [], ...attached?.imageParts ?? []]
  if (images.length > 0)
    return { role: USER_ROLE, content: [...images, { type: 'text', text }] }
  return text ? { role: USER_ROLE, content: text } : undefined
}

/** Tells which of several pictures is which, where the prompt calls them by their names. Pasted ones are all called "image.png". Drawings of the reply before may come first. */
export function nameCalled(prompt: string, { imageParts = [], pictureNames = [] }: AttachmentPromptParts = {}, countBefore = 0): string {
  const isCalled = (name: string) => name !== 'image.png' && prompt.toLowerCase().includes(name.replace(/\.\w+$/, '').toLowerCase())
  // A picture that could not be read is missing among the parts, so that the others cannot be told apart.
  const names = imageParts.length > 1 && imageParts.length === pictureNames.length ? pictureNames : []
  return names.flatMap((name, index) => isCalled(name) ? `[Attached picture ${countBefore + index + 1} is ${name}]` : []).join('\n')
}
