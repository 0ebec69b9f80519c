import type { placeOfSplit } from '#ui/chat/split/placeOfSplit.ts'
import type { SplitMessages } from './splitMessages.ts'
import type { SplitSession } from './splitSession.ts'
import type { SplitSetup } from './splitSetup.ts'
import type { Turn, TurnAnswer } from './turnBeginnings.ts'
import type { TurnOutcome } from './turnWriter.ts'
import { promptsOf } from '#ui/chat/send/conversationTitle.ts'
import { setSplitStreamingFlag } from '#ui/chat/send/streamingSplits.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { Result } from '#ui/core/result.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { readablePrompt } from '../composer/promptDocument.ts'
import { saveAgentFiles } from './agentFiles.ts'
import { keepCheckpoint } from './checkpoints.ts'
import { nameAgentConversation } from './nameAgentConversation.ts'
import { dataOfReply } from './storedTurn.ts'

/** The model has reached its limit, refuses to go on, or has used up its steps. */
const END_REASONS: Record<string, TurnOutcome['endReason']> = { max_tokens: 'length', refusal: 'content-filter', max_turn_requests: 'steps' }

interface SplitParts {
  /** The split's own conversation: the user may be in another one by now. */
  ids: ReturnType<typeof placeOfSplit>
  session: SplitSession
  setup: SplitSetup
  messages: SplitMessages
}

/** Stores how the agent has ended its turn, and keeps the session's state of then. Answers the reply's status. */
export async function storeOutcome({ ids, session, setup, messages }: SplitParts, turn: Turn, answer: Result<TurnAnswer>): Promise<TurnOutcome['status']> {
  const { request, reply, writer, blocks } = turn
  const attachments = (await Result.from(() => saveAgentFiles(blocks))).unwrap(saved => saved, () => [])
  const outcome: TurnOutcome = answer.isErr
    ? { status: 'error', errorMessage: answer.error.message, attachments }
    : {
        status: answer.value.stopReason === 'cancelled' ? 'aborted' : null,
        endReason: END_REASONS[answer.value.stopReason ?? ''],
        endedAt: answer.value.endedAt,
        attachments,
      }
  if (answer.isErr)
    void session.fail(answer.error)
  else
    session.takeUsage(answer.value.usage)
  const isNoted = setSplitStreamingFlag({ ...ids, isStreaming: false })
  await writer.end(outcome)
  void session.keepUsage()
  await isNoted
  // What was stopped or has failed says too little for a title, which the next reply gives.
  if (outcome.status === null) {
    void setup.inOrder(() => keepCheckpoint(request.sessionId, () => messages.tree.findNodeInTree(reply.id) ?? reply))
    nameConversation({ ids, messages }, turn)
  }
  return outcome.status
}

function nameConversation({ ids, messages: { tree, turnEvents } }: Pick<SplitParts, 'ids' | 'messages'>, { userMessage, reply }: Turn): void {
  if (!userMessage)
    return
  const said = (turnEvents.get(reply.id) ?? []).filter(({ type }) => type === 'assistant_output').map(({ content }) => content).join('\n\n')
  const prompts = promptsOf(tree.messageTree.value ?? userMessage).map(readablePrompt)
  void nameAgentConversation({
    ...ids,
    agentId: dataOfReply(reply)?.agentId,
    prompts,
    messages: [{ role: USER_ROLE, text: getMessageContentText(userMessage.content) }, { role: ASSISTANT_ROLE, text: said }],
  })
}
