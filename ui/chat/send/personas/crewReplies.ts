import type { SplitSending } from '../splitSending.ts'
import type { SubmissionRequest } from '../submissionRequest.ts'
import type { CrewRequest, MemberReplies } from './memberReplies.ts'
import type { Crew } from './personaAnswers.ts'
import type { Speakers } from './speakers.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { answerOf } from '#ui/core/room.ts'
import { restoreIfArchived } from '../../conversationActions/restoreIfArchived.ts'
import { useLanguageModelInfoStore } from '../../split/languageModelInfoStore.ts'
import { findMissingAnswers } from './crewRound.ts'
import { crewContextOf } from './memberReplies.ts'
import { modelOfCrew } from './personaSettings.ts'

/** The rounds of a crew. A split has one reply at a time, so the members speak one after the other. */
export function useCrewReplies(split: SplitSending, { findCrew }: Speakers, { answerAsMember }: MemberReplies) {
  const { chatSplitId } = split

  /** The user's message to a crew, written once. Answers whether it worked. */
  async function addCrewUserMessage(
    { prompt, extras, modelInfo, replacesOwnModel, onPromptStored }: SubmissionRequest,
    crew: Crew,
    crewTargetPersonaIds?: string[],
  ): Promise<boolean> {
    const collected = await split.collect(
      prompt,
      extras,
      useLanguageModelInfoStore(chatSplitId).findCallable() ? undefined : replacesOwnModel ? modelInfo : modelOfCrew(crew),
    )
    if (collected.isErr)
      return split.fail(collected.error)
    const added = await split.replies.addMessageWithoutStreaming({ ...collected.value, onPromptStored }, USER_ROLE, { crewTargetPersonaIds })
    return added.isOk || split.fail(added.error)
  }

  async function runCrewResponses(crew: Crew, initialPersonaIds: string[] = [], given: CrewRequest = {}): Promise<void> {
    const isSequential = initialPersonaIds.length > 0 || crew.executionMode !== 'parallel'
    const ids = initialPersonaIds.length > 0 ? initialPersonaIds : crew.personas.filter(({ shouldRespond }) => shouldRespond).map(({ personaId }) => personaId)
    if (!isSequential && ids.length > 1) {
      logWarn('Crew parallel execution requested, but split generation is single-flight; running sequentially to prevent stream state cross-wiring', {
        chatSplitId,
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
        const crewContext = crewContextOf(crew, personaId, isSequential ? 'sequential' : 'parallel')
        const isGoingOn = !member || await answerAsMember(member.persona, current, crewContext, given)
        if (!isGoingOn || signal.aborted)
          return
      }
    }).finally(release)
  }

  /** Lets those members of a crew answer whose turn had not come when the round was cut off. */
  async function finishRound(given: CrewRequest): Promise<void> {
    const crew = await findCrew()
    const missing = crew && split.leafNode ? findMissingAnswers(crew, split.tree.collectLineageMessageNodesInTree(split.leafNode.id)) : []
    if (crew && missing.length > 0)
      await runCrewResponses(crew, missing.map(({ personaId }) => personaId), given)
  }

  async function triggerResponses(personaIds?: string[]): Promise<void> {
    const crew = await findCrew()
    if (!crew)
      return
    await split.whileFree(async () => {
      await restoreIfArchived(split.conversationId)
      await runCrewResponses(crew, personaIds)
    })
  }

  /** Answers whether a crew has taken the prompt. Some take only those that name a member, and leave the others to the persona. */
  async function sendToCrew(request: SubmissionRequest): Promise<boolean> {
    const crew = await findCrew()
    const mentioned = crew ? await answerOf('parseCrewMentions')?.(request.prompt, crew.personas) ?? [] : []
    if (!crew || (mentioned.length === 0 && crew.responseMode !== 'auto' && crew.responseMode !== 'manual'))
      return false
    const isWritten = await addCrewUserMessage(request, crew, mentioned.length > 0 ? mentioned : undefined)
    if (isWritten && (mentioned.length > 0 || crew.responseMode === 'auto'))
      await runCrewResponses(crew, mentioned, request)
    return true
  }

  return { sendToCrew, triggerResponses, finishRound }
}
