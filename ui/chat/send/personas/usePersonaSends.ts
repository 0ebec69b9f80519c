import type { Result } from '#ui/core/result.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { PersonaRow } from '#ui/data/schema/schema.ts'
import type { CrewContext, ExtraContext } from '../../request/requestContext.ts'
import type { TurnstileLifecycle } from '../../split/splitServices.ts'
import type { MessageNode } from '../../tree/messageNode.ts'
import type { SendContext, SendRequest } from '../sendRequest.ts'
import type { SplitSending } from '../splitSending.ts'
import type { SubmissionRequest } from '../submissionRequest.ts'
import type { Reply } from '../useSplitReplies.ts'
import type { Crew, PersonaAnswers, SplitPersona, Writer } from './personaAnswers.ts'
import { nextTick } from 'vue'
import { runJob } from '#ui/core/background/jobs.ts'
import { ASSISTANT_ROLE, ROOT_NODE_PREFIX, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug, logWarn } from '#ui/core/log/log.ts'
import { answerOf } from '#ui/core/room.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { useActiveTextConversationSession } from '../../session/activeTextConversationSession.ts'
import { mergeAttachments } from '../../session/mergeAttachments.ts'
import { useChatSplitOptions } from '../../split/chatSplitOptions.ts'
import { firstChosen } from '../../split/findChosenModel.ts'
import { useLanguageModelInfoStore } from '../../split/languageModelInfoStore.ts'
import { isUserPrompt } from '../../tree/messageNode.ts'
import { isAborted } from '../reportSendError.ts'
import { findMissingAnswers } from './crewRound.ts'
import { applyPersonaSendSettings, buildCrewSystemPrompt, examplesOf, extrasOfPersona, messageWindowOf, personaContextOf } from './personaSettings.ts'
import { usePromptBeforePersona } from './promptBeforePersona.ts'

export interface PersonaSendRequest extends SubmissionRequest {
  persona: SplitPersona
  runAsAutoRespondingPersona?: boolean
  turnstileLifecycle?: TurnstileLifecycle
  /** Finds the prompt if it is already written and only needs another reply. */
  findWritten?: (text: string) => MessageNode | undefined
}

/** Shields the messages up to the given one, with a summary when it is asked for. Answers whether it worked. */
type ApplyShield = (node: MessageNode, summarize: boolean) => Promise<boolean>

const contextModeOf = ({ contextMode }: Crew) => contextMode === 'contextual' ? 'contextual' : 'independent'

/** Answers of personas and crews. A split has one reply at a time, so the members of a crew speak one after the other. */
export function usePersonaSends(splitId: string, split: SplitSending, applyShield: ApplyShield) {
  const session = useActiveTextConversationSession()
  const options = useChatSplitOptions(splitId)
  const notifications = useNotificationLogger()
  const { fail } = split
  const promptBeforePersona = usePromptBeforePersona(splitId)
  let { isCrewSession } = session
  async function findCrew(): Promise<Crew | null> {
    // Another conversation may have been opened since the prompt was sent.
    if (session.activeConversation.id === split.conversationId)
      isCrewSession = session.isCrewSession
    return isCrewSession ? await answerOf('activeCrew')?.(splitId) ?? null : null
  }
  const findPersona = async () => await answerOf('activePersona')?.(splitId) ?? null
  const ownModel = ({ modelInfoOverride, partialModelInfo }: SplitPersona) => firstChosen(modelInfoOverride, partialModelInfo)

  async function shieldLeaf({ contextShieldInfo }: PersonaRow, position: 'before' | 'after'): Promise<void> {
    const leaf = split.leafNode
    if (contextShieldInfo?.position === position && leaf && !leaf.id.startsWith(ROOT_NODE_PREFIX))
      await applyShield(leaf, contextShieldInfo.summarize === true)
  }

  /** Examples that the user wants to see become messages of the conversation, once on each branch. */
  async function showFewShots(persona: PersonaRow, request: SendRequest): Promise<void> {
    const { id, extras } = persona
    if (extras?.showFewShotPromptsInConversation !== true)
      return
    const lineage = split.leafNode ? split.tree.collectLineageMessageNodesInTree(split.leafNode.id) : []
    if (lineage.some(({ extras }) => extras?.isFewShotPrompt && (extras.fewShotPersonaId ?? id) === id))
      return
    for (const { type, text } of examplesOf(persona)) {
      const role = type === ASSISTANT_ROLE ? ASSISTANT_ROLE : USER_ROLE
      await split.replies.addMessageWithoutStreaming(
        // Not the prompt's files and tools.
        { ...request, prompt: text, extras: {} },
        role,
        { isFewShotPrompt: true, fewShotPersonaId: id },
      )
    }
  }

  async function sendAsPersona(
    { persona, prompt, extras = {}, modelInfo, runAsAutoRespondingPersona = false, turnstileLifecycle, findWritten, onPromptStored }: PersonaSendRequest,
  ): Promise<boolean> {
    const metadata = { personaName: persona.name, autoResponder: runAsAutoRespondingPersona }
    const isEmpty = !prompt.trim()
    const systemPrompt = persona.systemPrompt ?? { text: '' }
    if (isEmpty && !systemPrompt.text)
      return fail(new Error(t('persona.noPrompt', { name: persona.name })), metadata)

    const ownPrompt = promptBeforePersona.ownPromptFor(systemPrompt)
    const personaContext = personaContextOf(persona, {
      runAsAutoResponder: runAsAutoRespondingPersona,
      hideAndIsolateSystemPrompt: (isEmpty && persona.extras?.hideAndIsolateSystemPrompt === true) || undefined,
    })
    const collected = await split.collect(isEmpty ? systemPrompt.text : prompt, {
      ...extrasOfPersona(persona, ownPrompt, extras),
      personaContext,
      contextMessageWindowCount: messageWindowOf(personaContext) ?? extras.contextMessageWindowCount,
    }, ownModel(persona) ?? modelInfo)
    if (collected.isErr)
      return fail(collected.error, metadata)
    // A persona that answers a step of a turnstile, or comments on the plain model's reply, leaves the split's system prompt as it was.
    if (systemPrompt.text && !extras.crewContext && !turnstileLifecycle && !persona.isAutoResponder)
      promptBeforePersona.join(systemPrompt)

    const parentMessageNode = findWritten?.(collected.value.prompt)
    if (!parentMessageNode) {
      await shieldLeaf(persona, 'before')
      await showFewShots(persona, collected.value)
    }
    const request = { ...collected.value, onPromptStored, onStreamingNodeCreated: turnstileLifecycle?.onStreamingNodeCreated }
    const ask = () => split.askModelOfSplit(request)
    const isSent = parentMessageNode
      ? (await split.replies.resendUserMessage({ ...request, parentMessageNode })).isOk
      : await (runAsAutoRespondingPersona ? ask() : withComment(ask))
    await nextTick()
    await shieldLeaf(persona, 'after')
    return isSent
  }

  const modelOfCrew = ({ personas }: Crew) => personas.map(({ persona }) => ownModel(persona)).find(Boolean)

  /** The user's message to a crew, written once. */
  async function addCrewUserMessage(
    { prompt, extras, modelInfo, replacesOwnModel, onPromptStored }: SubmissionRequest,
    crew: Crew,
    crewTargetPersonaIds?: string[],
  ): Promise<MessageNode | undefined> {
    const collected = await split.collect(
      prompt,
      extras,
      useLanguageModelInfoStore(splitId).findCallable() ? undefined : replacesOwnModel ? modelInfo : modelOfCrew(crew),
    )
    if (collected.isErr) {
      fail(collected.error)
      return undefined
    }
    const added = await split.replies.addMessageWithoutStreaming({ ...collected.value, onPromptStored }, USER_ROLE, { crewTargetPersonaIds })
    if (added.isErr) {
      fail(added.error)
      return undefined
    }
    return added.value
  }

  /** What one member of a crew answers with. */
  async function crewTurnExtras(persona: PersonaRow, crew: Crew, crewContext: CrewContext): Promise<ExtraContext> {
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

  /** Answers false when the user has stopped the reply: then the next members are not asked. */
  async function triggerCrewPersonaResponse(persona: SplitPersona, crew: Crew, crewContext: CrewContext): Promise<boolean> {
    const leaf = split.leafNode
    if (!leaf) {
      logWarn('No leaf node available for crew trigger response', { chatSplitId: splitId, personaId: persona.id })
      return true
    }
    const question = split.tree.collectLineageMessageNodesInTree(leaf.id).findLast(isUserPrompt)
    const attachments = mergeAttachments(question?.attachments, persona.partialSelectableAttachments).filter(({ isSelected }) => isSelected !== false)
    const extras = applyPersonaSendSettings(persona, {
      ...await crewTurnExtras(persona, crew, crewContext),
      ...attachments.length > 0 && { attachmentsContext: { attachments } },
    })
    const names = { personaId: persona.id, personaName: persona.name }
    const collected = await split.collect(undefined, extras, ownModel(persona))
    if (collected.isErr && isAborted(collected.error))
      return false
    const modelInfo = ownModel(persona) ?? useLanguageModelInfoStore(splitId).languageModelInfo.modelInfo
    const request = collected.isOk ? collected.value : { prompt: '', extras, modelInfo: modelInfo!, failure: collected.error }
    const answer = await split.replies.streamCrewResponse({ ...request, parentMessageNode: leaf })
    if (answer.isErr)
      fail(answer.error, names)
    return answer.isErr || !split.replies.wasStopped()
  }

  async function runCrewResponses(crew: Crew, initialPersonaIds: string[] = [], modelInfoOverride?: ModelInfo | null): Promise<void> {
    const isSequential = initialPersonaIds.length > 0 || crew.executionMode !== 'parallel'
    const ids = initialPersonaIds.length > 0 ? initialPersonaIds : crew.personas.filter(({ shouldRespond }) => shouldRespond).map(({ personaId }) => personaId)
    if (!isSequential && ids.length > 1) {
      logWarn('Crew parallel execution requested, but split generation is single-flight; running sequentially to prevent stream state cross-wiring', {
        chatSplitId: splitId,
        crewId: crew.id,
        personaCount: ids.length,
      })
    }
    // No prompt comes between two answers, and the page stays until all have spoken.
    const release = split.hold()
    await runJob({ name: crew.name, isQuiet: true }, async ({ signal }) => {
      for (const personaId of ids) {
        // The next member may have been changed or deleted meanwhile.
        const now = await findCrew()
        const current = now?.id === crew.id ? now : crew
        const member = current.personas.find(other => other.personaId === personaId)
        const isGoingOn = !member || await triggerCrewPersonaResponse({ ...member.persona, modelInfoOverride }, current, {
          crewId: crew.id,
          personaId,
          executionMode: isSequential ? 'sequential' : 'parallel',
          contextMode: contextModeOf(crew),
        })
        if (!isGoingOn || signal.aborted)
          return
      }
    }).finally(release)
  }

  /** Goes on with a crew's reply as the member that wrote it. The request has the member's own choices already, beside those of the split. */
  async function continueCrewReply(reply: MessageNode, request: SendContext): Promise<Result<Reply> | undefined> {
    const crew = await findCrew()
    if (!crew)
      return undefined
    const { personaContext } = reply.extras ?? {}
    const persona = crew.personas.find(({ personaId }) => personaId === personaContext?.id)?.persona
    const crewContext: CrewContext = { crewId: crew.id, personaId: personaContext?.id ?? '', executionMode: 'sequential', contextMode: contextModeOf(crew) }
    if (!persona) {
      logWarn('Crew persona not found for continue generation; falling back to in-place continue without persona override', {
        chatSplitId: splitId,
        messageId: reply.id,
      })
      return split.replies.continueAssistantMessageInPlace({
        ...request,
        extras: { ...request.extras, crewContext, personaContext: personaContext ?? undefined },
        assistantMessageNode: reply,
      })
    }
    const extras = { ...request.extras, ...await crewTurnExtras(persona, crew, crewContext) }
    return split.replies.continueAssistantMessageInPlace({ ...request, extras, assistantMessageNode: reply })
  }

  /** The persona that has written a reply, to write it once more. */
  async function findWriter(reply: MessageNode | undefined, given: ExtraContext = {}): Promise<Writer | undefined> {
    const written = reply?.extras?.personaContext
    const [crew, active] = await Promise.all([findCrew(), findPersona()])
    const member = crew?.personas.find(({ personaId }) => personaId === written?.id)?.persona
    if (crew && member) {
      const ofTurn = await crewTurnExtras(member, crew, {
        crewId: crew.id,
        personaId: member.id,
        executionMode: 'sequential',
        contextMode: contextModeOf(crew),
      })
      return { modelInfo: ownModel(member), extras: applyPersonaSendSettings(member, { ...given, ...ofTurn }) }
    }
    if (crew || !active || (reply ? active.id !== written?.id : active.isAutoResponder))
      return undefined
    const personaContext = personaContextOf(active, { runAsAutoResponder: written?.runAsAutoResponder })
    return {
      modelInfo: ownModel(active),
      extras: {
        ...extrasOfPersona(active, promptBeforePersona.ownPromptFor(active.systemPrompt), given),
        personaContext,
        contextMessageWindowCount: messageWindowOf(personaContext),
      },
    }
  }

  /** Lets those members of a crew answer whose turn had not come when the round was cut off. */
  async function finishRound(): Promise<void> {
    const crew = await findCrew()
    const missing = crew && split.leafNode ? findMissingAnswers(crew, split.tree.collectLineageMessageNodesInTree(split.leafNode.id)) : []
    if (crew && missing.length > 0)
      await runCrewResponses(crew, missing.map(({ personaId }) => personaId))
  }

  async function findSpeaker(): Promise<{ hasText: boolean, hasModel: boolean }> {
    const [crew, persona] = await Promise.all([findCrew(), findPersona()])
    if (crew)
      return { hasText: false, hasModel: Boolean(modelOfCrew(crew)) }
    return {
      hasText: Boolean(persona?.systemPrompt?.text && !persona.isAutoResponder),
      hasModel: Boolean(persona && !persona.isAutoResponder && ownModel(persona)),
    }
  }

  /** Answers whether a persona or a crew has taken the prompt. */
  async function dispatchToPersonas(request: SubmissionRequest): Promise<boolean> {
    // A text that the user writes as a reply needs no answer.
    if (request.asAssistant)
      return false
    const crew = await findCrew()
    const mentioned = crew ? await answerOf('parseCrewMentions')?.(request.prompt, crew.personas) ?? [] : []
    if (crew && (mentioned.length > 0 || crew.responseMode === 'auto' || crew.responseMode === 'manual')) {
      const isWritten = await addCrewUserMessage(request, crew, mentioned.length > 0 ? mentioned : undefined)
      if (isWritten && (mentioned.length > 0 || crew.responseMode === 'auto'))
        await runCrewResponses(crew, mentioned, request.replacesOwnModel ? request.modelInfo : undefined)
      return true
    }
    const persona = await findPersona()
    if (!persona || persona.isAutoResponder)
      return false
    logDebug('Submitting prompt as persona', persona.id)
    await sendAsPersona({ ...request, persona: request.replacesOwnModel ? { ...persona, modelInfoOverride: request.modelInfo } : persona })
    return true
  }

  /** The persona that comments by itself, once after each reply to the user. */
  async function findCommentator(): Promise<SplitPersona | undefined> {
    const persona = await findPersona()
    return persona?.isAutoResponder ? persona : undefined
  }

  async function withComment(ask: () => Promise<boolean>): Promise<boolean> {
    // A persona that comments on the reply does so at once, also when the user has opened another conversation by then.
    const release = await findCommentator() ? split.hold() : undefined
    try {
      const isAnswered = await ask()
      // Another one may have been chosen during the reply. While it is looked for, the split is free: the next prompt may come at once.
      const persona = isAnswered && !split.replies.wasStopped() ? await findCommentator() : undefined
      if (persona) {
        const comment = () => sendAsPersona({ persona, prompt: '', runAsAutoRespondingPersona: true })
        await (release ? comment() : split.whileFree(comment))
      }
      return isAnswered
    }
    finally {
      release?.()
    }
  }

  async function handleSendPersona({ prompt = '', extras }: Partial<SubmissionRequest> = {}): Promise<boolean> {
    const persona = await findPersona()
    if (!persona) {
      void notifications.exposeError({ message: t('persona.isGone'), metadata: { chatSplitId: splitId } })
      return false
    }
    void notifications.exposeInfo({ message: t('persona.asked', { name: persona.name }), metadata: { personaName: persona.name } })
    return await split.whileFree(() => sendAsPersona({ persona, prompt, extras, runAsAutoRespondingPersona: persona.isAutoResponder })) ?? false
  }

  async function triggerResponses(personaIds?: string[]): Promise<void> {
    const crew = await findCrew()
    if (crew)
      await split.whileFree(() => runCrewResponses(crew, personaIds))
  }

  const answers: PersonaAnswers = { findSpeaker, findWriter, dispatchToPersonas, withComment, continueCrewReply, handleSendPersona, triggerResponses }
  return { ...answers, sendAsPersona, finishRound }
}
