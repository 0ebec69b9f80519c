import type { Result } from '#ui/core/result.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { CrewPersonaRow, CrewRow, PersonaRow } from '#ui/data/schema/schema.ts'
import type { ExtraContext } from '../../request/requestContext.ts'
import type { MessageNode } from '../../tree/messageNode.ts'
import type { SendContext } from '../sendRequest.ts'
import type { SubmissionRequest } from '../submissionRequest.ts'
import type { Reply } from '../useSplitReplies.ts'

/** A persona in its version in force, with what a split has changed about it. */
export interface SplitPersona extends PersonaRow {
  /** Answers by itself after each reply to the user. */
  isAutoResponder?: boolean
  modelInfoOverride?: ModelInfo | null
}

export interface CrewMember extends CrewPersonaRow { persona: PersonaRow }
export interface Crew extends CrewRow { personas: CrewMember[] }

/** A persona with what it adds to a request. */
export interface Writer { modelInfo?: ModelInfo | null, extras: ExtraContext }

/** Personas and crews that answer in place of the plain model. */
export interface PersonaAnswers {
  /** Whether the persona or crew that would answer now has a text for an empty prompt, and a model where the split has none. */
  findSpeaker: () => Promise<{ hasText: boolean, hasModel: boolean }>
  /** The persona that is to write a reply once more: in a crew the one that has written it, else the one that would answer now. `given` is the prompt's own context. */
  findWriter: (reply: MessageNode | undefined, given?: ExtraContext) => Promise<Writer | undefined>
  /** Has the crew or the persona answer a prompt, or else the model, on whose reply a persona may comment. */
  answerPrompt: (request: SubmissionRequest) => Promise<void>
  /** Goes on with a crew's reply as its persona; answers nothing for any other message. */
  continueAsMember: (reply: MessageNode, request: SendContext) => Promise<Result<Reply> | undefined>
  /** Lets the active persona speak now, also without a prompt. */
  handleSendPersona: (request?: Partial<SubmissionRequest>) => Promise<boolean>
  /** Lets the given members of a crew answer now, or all that are set to respond. */
  triggerResponses: (personaIds?: string[]) => Promise<void>
}

type Awaitable<T> = T | Promise<T>

declare module '#ui/core/room.ts' {
  interface Answers {
    activePersona: (splitId: string) => Awaitable<SplitPersona | null>
    /** The crew with those members whose personas exist. */
    activeCrew: (splitId: string) => Awaitable<Crew | null>
    /** The ids of the mentioned members, in the order of their first mention. */
    parseCrewMentions: (prompt: string, members: CrewMember[]) => Awaitable<string[]>
  }
}
