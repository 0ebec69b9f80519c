import type { MessageNode } from '../tree/messageNode.ts'
import type { ExtraContext } from './requestContext.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/constants/messages.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'

/** Stays out of what other replies draw on. */
export const isIsolated = ({ visibility }: Pick<MessageNode, 'visibility'>): boolean => visibility === 'isolatedContext' || visibility === 'isolatedContextHidden'

/** The message from whose context shield on the conversation counts; the summary of the shield stands for the rest. */
function findInflectionNode(lineage: readonly MessageNode[], turn: readonly MessageNode[]): MessageNode | undefined {
  // The shield of the message that is being answered or continued hides what is before it, not the message.
  return lineage.slice(0, -turn.length).findLast(({ contextShieldInfo }) => contextShieldInfo?.isEnabled)
}

/** Isolated replies stay with the persona that wrote them, and a prompt that a crew wrote to itself counts for its own reply only. `leastCount` reaches back to what the user has asked. */
export function selectScopedNodes({ lineageMessageNodes, crewContext, personaContext }: { lineageMessageNodes: readonly MessageNode[] } & Pick<ExtraContext, 'crewContext' | 'personaContext'>) {
  const lineage = lineageMessageNodes.filter(({ role }) => role === USER_ROLE || role === ASSISTANT_ROLE)
  // The question that is answered, and the reply to it when that goes on.
  const turn = lineage.slice(lineage.at(-1)?.role === ASSISTANT_ROLE && lineage.at(-2)?.role === USER_ROLE ? -2 : -1)
  const inflectionNode = findInflectionNode(lineage, turn)
  const start = inflectionNode ? lineage.indexOf(inflectionNode) + 1 : 0
  const isOwn = (node?: MessageNode) => {
    const writer = node?.extras?.personaContext
    // Outside of crews the user may have isolated the others.
    return crewContext ? writer?.id === crewContext.personaId : writer?.isolateResponse === true && writer.id === personaContext?.id
  }

  const nodes = lineage.filter((node, index) => {
    if (index < start)
      return false
    if (turn.includes(node))
      return true
    if (node.extras?.hiddenFromCrewContext)
      return false
    // Also what the others said before the crew was made independent.
    if (crewContext?.contextMode === 'independent' && node.role === ASSISTANT_ROLE && !isOwn(node))
      return false
    const reply = lineage[index + 1]
    return !isIsolated(node) || isOwn(node) || (node.role === USER_ROLE && isOwn(reply))
  })
  // The first persona of a crew is asked with the user's own words, which stand right before.
  const [question] = turn
  const previous = nodes.at(-turn.length - 1)
  const repeats = question?.extras?.hiddenFromCrewContext && previous?.role === USER_ROLE && getMessageContentText(previous.content) === getMessageContentText(question.content)
  const kept = repeats ? nodes.filter(node => node !== previous) : nodes
  const isFollowUp = question?.extras?.hiddenFromCrewContext && !repeats
  const asked = isFollowUp ? kept.findLast(({ role, extras }) => role === USER_ROLE && !extras?.hiddenFromCrewContext) : undefined
  return { nodes: kept, leastCount: asked ? kept.length - kept.indexOf(asked) : turn.length, inflectionNode }
}

/** Keeps the latest messages. The list begins with the newest. */
export function limitScopedMessageNodes(nodes: MessageNode[], count: number | undefined): MessageNode[] {
  if (!count)
    return nodes
  const [newest, previous, ...earlier] = nodes.slice(0, count)
  return newest?.role === USER_ROLE && previous?.role === USER_ROLE ? [newest, ...earlier] : nodes.slice(0, count)
}
