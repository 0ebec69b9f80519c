import type { SplitSending } from '../splitSending.ts'
import type { Crew, SplitPersona } from './personaAnswers.ts'
import { answerOf } from '#ui/core/room.ts'
import { useActiveTextConversationSession } from '../../session/activeTextConversationSession.ts'

export type Speakers = ReturnType<typeof useSpeakers>

/** Finds who speaks in a split now: a crew, a persona, or one that comments on the model's replies. */
export function useSpeakers(split: SplitSending) {
  const session = useActiveTextConversationSession()
  let { isCrewSession } = session

  async function findCrew(): Promise<Crew | null> {
    // Another conversation may have been opened since the prompt was sent.
    if (session.activeConversation.id === split.conversationId)
      isCrewSession = session.isCrewSession
    return isCrewSession ? await answerOf('activeCrew')?.(split.chatSplitId) ?? null : null
  }

  const findPersona = async () => await answerOf('activePersona')?.(split.chatSplitId) ?? null

  /** The persona that comments by itself, once after each reply to the user. */
  async function findCommentator(): Promise<SplitPersona | undefined> {
    const persona = await findPersona()
    return persona?.isAutoResponder ? persona : undefined
  }

  return { findCrew, findPersona, findCommentator }
}
