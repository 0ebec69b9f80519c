import type { PersonaRow } from '#ui/data/schema/schema.ts'
import type { CrewContext, ExtraContext } from '../../request/requestContext.ts'
import type { MessageNode } from '../../tree/messageNode.ts'
import type { SendContext } from '../sendRequest.ts'
import type { SplitSending } from '../splitSending.ts'
import type { SubmissionRequest } from '../submissionRequest.ts'
import type { Reply } from '../useSplitReplies.ts'
import type { Crew } from './personaAnswers.ts'
import type { Speakers } from './speakers.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { buildCrewContinuationPrompt } from '../../request/effectiveUserQuery.ts'
import { mergeAttachments } from '../../session/mergeAttachments.ts'
import { useChatSplitOptions } from '../../split/chatSplitOptions.ts'
import { firstChosen } from '../../split/findChosenModel.ts'
import { useLanguageModelInfoStore } from '../../split/languageModelInfoStore.ts'
import { isUserPrompt } from '../../tree/messageNode.ts'
import { visibilityOfReply } from '../modelContext.ts'
import { isAborted, markAsTold } from '../reportSendError.ts'
import { applyPersonaSendSettings, buildCrewSystemPrompt, filesOfPersona, modelOfPersona, personaContextOf } from './personaSettings.ts'

/** What a prompt to a crew brings for all members, such as the choices of a turnstile's step. */
export type CrewRequest = Pick<SubmissionRequest, 'extras' | 'modelInfo' | 'replacesOwnModel'>

export type MemberReplies = ReturnType<typeof useMemberReplies>

const failure = (message: string) => Result.err(new Error(message))

/** Names the member of a crew that speaks, and what it gets to read of the others. */
export function crewContextOf({ id, contextMode }: Crew, personaId: string, executionMode: CrewContext['executionMode'] = 'sequential'): CrewContext {
  return { crewId: id, personaId, executionMode, contextMode: contextMode === 'contextual' ? 'contextual' : 'independent' }
}

/** What one member of a crew writes: its answer in a round, and more of it. */
export function useMemberReplies(split: SplitSending, { findCrew }: Speakers) {
  const { chatSplitId, replies, tree } = split
  const options = useChatSplitOptions(chatSplitId)

  /** What one member of a crew answers with. */
  async function crewTurnExtras(
    persona: PersonaRow,
    crew: Crew,
    crewContext: CrewContext,
  ): Promise<Pick<ExtraContext, 'crewContext' | 'personaContext' | 'promptContext'>> {
    const text = await buildCrewSystemPrompt(persona, {
      contextMode: crewContext.contextMode,
      members: crew.personas.map(member => member.persona),
      splitPrompt: options.currentSystemPrompt?.text ?? '',
    })
    return {
      crewContext,
      personaContext: personaContextOf(persona, { runAsAutoResponder: true }),
      promptContext: { systemPrompt: { text, mode: 'replace' }, existingSystemPromptText: '' },
    }
  }

  /**
   * A reply after the given message; what the member is asked is written for it and not shown.
   * `cause` tells why its model cannot be asked at all. The reply says so, and another model can answer in its place.
   */
  async function streamCrewResponse({ id }: MessageNode, request: SendContext<ExtraContext>, cause?: Error): Promise<Result<Reply>> {
    if (!request.modelInfo)
      return failure('Invalid parent message or model options for crew response')
    const parent = tree.findNodeInTree(id)
    if (!parent)
      return failure('Parent message not found for crew response')
    const { crewContext, personaContext } = request.extras
    const goesOn = crewContext?.contextMode === 'contextual' && parent.role === ASSISTANT_ROLE
    // The user may have corrected the question since a member was asked.
    const asked = tree.collectLineageMessageNodesInTree(parent.id).findLast(isUserPrompt)
    if (!goesOn && !asked)
      return failure('No parent user message found for crew response')

    const question = goesOn ? buildCrewContinuationPrompt(personaContext?.name || undefined) : getMessageContentText(asked?.content)
    const hidden = await replies.appendUserMessage(parent, question, request, { visibility: 'hidden', extras: { hiddenFromCrewContext: true } })
    if (hidden.isErr)
      return Result.err(hidden.error)
    const reply = await replies.appendReply(hidden.value, request)
    if (reply.isErr)
      return Result.err(reply.error)
    if (cause) {
      await tree.updateMessageNode(reply.value.id, { extras: { isStreaming: false, status: 'error', errorMessage: cause.message } })
      markAsTold(cause, chatSplitId)
      return Result.err(cause)
    }
    // Without a cause, the request has been gathered whole.
    return replies.fillReply(reply.value, hidden.value, request as SendContext)
  }

  /** Answers false when the user has stopped the reply: then the next members are not asked. */
  async function answerAsMember(persona: PersonaRow, crew: Crew, crewContext: CrewContext, given: CrewRequest): Promise<boolean> {
    const leaf = split.leafNode
    if (!leaf) {
      logWarn('No leaf node available for crew trigger response', { chatSplitId, personaId: persona.id })
      return true
    }
    const question = tree.collectLineageMessageNodesInTree(leaf.id).findLast(isUserPrompt)
    const attachments = mergeAttachments(question?.attachments, filesOfPersona(persona)).filter(({ isSelected }) => isSelected !== false)
    const extras = await applyPersonaSendSettings(persona, {
      ...given.extras,
      ...await crewTurnExtras(persona, crew, crewContext),
      attachmentsContext: { ...given.extras?.attachmentsContext, attachments },
    })
    const chosen = firstChosen(given.replacesOwnModel ? undefined : modelOfPersona(persona), given.modelInfo)
    const collected = await split.collect(undefined, extras, chosen)
    if (collected.isErr && isAborted(collected.error))
      return false
    const modelInfo = chosen ?? useLanguageModelInfoStore(chatSplitId).languageModelInfo.modelInfo
    const request = collected.isOk ? collected.value : { extras, modelInfo: modelInfo! }
    const answer = await streamCrewResponse(leaf, request, collected.isErr ? collected.error : undefined)
    if (answer.isErr)
      split.fail(answer.error, { personaId: persona.id, personaName: persona.name })
    return answer.isErr || !replies.wasStopped()
  }

  /** Goes on with a crew's reply as the member that wrote it. The request has the member's own choices already, beside those of the split. */
  async function continueAsMember({ id, extras: written }: MessageNode, request: SendContext): Promise<Result<Reply> | undefined> {
    const crew = await findCrew()
    if (!crew)
      return undefined
    const personaContext = written?.personaContext ?? undefined
    const persona = crew.personas.find(({ personaId }) => personaId === personaContext?.id)?.persona
    const crewContext = crewContextOf(crew, personaContext?.id ?? '')
    if (!persona)
      logWarn('Crew persona not found for continue generation; falling back to in-place continue without persona override', { chatSplitId, messageId: id })
    const extras = { ...request.extras, ...persona ? await crewTurnExtras(persona, crew, crewContext) : { crewContext, personaContext } }

    const reply = tree.findNodeInTree(id)
    if (reply?.role !== ASSISTANT_ROLE)
      return failure('Assistant message not found for in-place continue')
    const prompt = reply.branchParentId ? tree.findNodeInTree(reply.branchParentId) : null
    return prompt?.role === USER_ROLE
      ? replies.continueReply(id, prompt, { ...request, extras }, { visibility: visibilityOfReply(extras) ?? reply.visibility })
      : failure('Parent user message not found for in-place continue')
  }

  return { crewTurnExtras, answerAsMember, continueAsMember }
}
