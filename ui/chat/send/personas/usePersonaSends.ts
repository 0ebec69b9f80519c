/*
 * Decides who answers in the split and hands the work on. A new prompt is offered to the crew
 * first, then to a persona that answers for itself, and reaches the split's own model only when
 * neither takes it. For a reply that already exists, findWriter sends nothing: it compares the
 * persona noted in the reply with whoever speaks now and gives back a model with the extras for
 * the request. Each call looks the speakers up again, so nothing here remembers an earlier choice.
 */
import type { ExtraContext } from '../../request/requestContext.ts'
import type { MessageNode } from '../../tree/messageNode.ts'
import type { SplitSending } from '../splitSending.ts'
import type { SubmissionRequest } from '../submissionRequest.ts'
import type { PersonaAnswers, Writer } from './personaAnswers.ts'
import type { ApplyShield } from './personaReplies.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { useCrewReplies } from './crewReplies.ts'
import { crewContextOf, useMemberReplies } from './memberReplies.ts'
import { usePersonaReplies } from './personaReplies.ts'
import { applyPersonaSendSettings, extrasOfPersona, messageWindowOf, modelOfCrew, modelOfPersona, personaContextOf } from './personaSettings.ts'
import { usePromptBeforePersona } from './promptBeforePersona.ts'
import { useSpeakers } from './speakers.ts'

/** Has whoever speaks in the split answer: a crew, a persona, or the model. */
export function usePersonaSends(split: SplitSending, applyShield: ApplyShield) {
  const speakers = useSpeakers(split)
  const { findCrew, findPersona } = speakers
  const promptBeforePersona = usePromptBeforePersona(split.chatSplitId)
  const { sendAsPersona, withComment, handleSendPersona } = usePersonaReplies(split, speakers, applyShield)
  const members = useMemberReplies(split, speakers)
  const { sendToCrew, triggerResponses, finishRound } = useCrewReplies(split, speakers, members)

  async function findSpeaker(): Promise<{ hasText: boolean, hasModel: boolean }> {
    const [crew, persona] = await Promise.all([findCrew(), findPersona()])
    if (crew)
      return { hasText: false, hasModel: Boolean(modelOfCrew(crew)) }
    // A persona that only comments counts as having neither text nor model, because the split's
    // own model writes the reply it comments on.
    return {
      hasText: Boolean(persona?.systemPrompt?.text && !persona.isAutoResponder),
      hasModel: Boolean(persona && !persona.isAutoResponder && modelOfPersona(persona)),
    }
  }

  // Undefined means that no persona writes this reply. That is so when a crew is active without
  // the noted member, when no persona is active, or when the active persona is another than the
  // noted one and either of them only comments. If A wrote the reply, B is active and neither
  // comments, B writes it with its own settings.
  async function findWriter(reply: MessageNode | undefined, given: ExtraContext = {}): Promise<Writer | undefined> {
    const written = reply?.extras?.personaContext
    const [crew, active] = await Promise.all([findCrew(), findPersona()])
    const member = crew?.personas.find(({ personaId }) => personaId === written?.id)?.persona
    if (crew && member) {
      // The extras of the turn are spread after the given ones and win under the same key; the
      // member's own settings are then laid over both.
      const ofTurn = await members.crewTurnExtras(member, crew, crewContextOf(crew, member.id))
      return { modelInfo: modelOfPersona(member), extras: await applyPersonaSendSettings(member, { ...given, ...ofTurn }) }
    }
    // Who only comments answers no prompt, and a comment is nobody else's.
    if (crew || !active || (active.id !== written?.id && (active.isAutoResponder || written?.runAsAutoResponder)))
      return undefined
    // The mark is carried over, so a comment that is written again stays a comment. Building the
    // extras below can also change the split: ownPromptFor takes an earlier persona's text out of
    // its prompt first.
    const personaContext = personaContextOf(active, { runAsAutoResponder: written?.runAsAutoResponder })
    return {
      modelInfo: modelOfPersona(active),
      extras: {
        ...await extrasOfPersona(active, promptBeforePersona.ownPromptFor(active.systemPrompt), given),
        personaContext,
        contextMessageWindowCount: messageWindowOf(personaContext),
      },
    }
  }

  /** Answers whether a persona or a crew has taken the prompt. */
  async function dispatchToPersonas(request: SubmissionRequest): Promise<boolean> {
    if (await sendToCrew(request))
      return true
    const persona = await findPersona()
    if (!persona || persona.isAutoResponder)
      return false
    logDebug('Submitting prompt as persona', persona.id)
    // The requested model goes in as the override, which modelOfPersona looks at first. It is set
    // on a copy, so the persona that was found keeps its own.
    await sendAsPersona({ ...request, persona: request.replacesOwnModel ? { ...persona, modelInfoOverride: request.modelInfo } : persona })
    return true
  }

  async function answerPrompt(request: SubmissionRequest): Promise<void> {
    if (await dispatchToPersonas(request))
      return
    // Only a prompt that nobody took gets this far, so withComment wraps replies of the split's
    // own model and no comment follows a failed collect.
    const collected = await split.collect(request.prompt, request.extras)
    if (collected.isErr)
      split.fail(collected.error)
    else
      await withComment(() => split.askModelOfSplit({ ...collected.value, onPromptStored: request.onPromptStored }))
  }

  const answers: PersonaAnswers = {
    findSpeaker,
    findWriter,
    answerPrompt,
    continueAsMember: members.continueAsMember,
    handleSendPersona,
    triggerResponses,
  }
  return { ...answers, dispatchToPersonas, withComment, sendAsPersona, finishRound }
}
