import type { MessageNode } from '../tree/messageNode.ts'
import type { ExtraContext } from './requestContext.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { isUserPrompt } from '../tree/messageNode.ts'

/** Whether a message is hidden from other replies. */
export function isIsolated({ visibility }: Pick<MessageNode, 'visibility'>): boolean {
  return visibility === 'isolatedContext' || visibility === 'isolatedContextHidden'
}

/** Whether another member of a crew has written a reply. Replies without a persona are for all. */
export function isOfOther({ extras }: Pick<MessageNode, 'extras'>, { crewContext }: Pick<ExtraContext, 'crewContext'>): boolean {
  const writer = extras?.personaContext
  return Boolean(crewContext && writer && writer.id !== crewContext.personaId)
}

/** The latest message with a context shield: the shield's summary stands for all messages up to there. */
function findInflectionNode(lineage: readonly MessageNode[], turn: readonly MessageNode[]): MessageNode | undefined {
  // A shield on the message that is being answered or continued does not count: it would hide that message.
  return lineage.slice(0, -turn.length).findLast(({ contextShieldInfo }) => contextShieldInfo?.isEnabled)
}

/** Isolated replies stay with the persona that wrote them, and a prompt that a crew wrote to itself counts for its own reply only. `leastCount` reaches back to what the user has asked. */
export function selectScopedNodes(
  { lineageMessageNodes, crewContext, personaContext }:
  { lineageMessageNodes: readonly MessageNode[], personaContext?: { id: string } } & Pick<ExtraContext, 'crewContext'>,
) {
  const lineage = lineageMessageNodes.filter(({ role }) => role === USER_ROLE || role === ASSISTANT_ROLE)
  // The question to be answered, and its reply when that is continued.
  const turn = lineage.slice(lineage.at(-1)?.role === ASSISTANT_ROLE && lineage.at(-2)?.role === USER_ROLE ? -2 : -1)
  const inflectionNode = findInflectionNode(lineage, turn)
  const start = inflectionNode ? lineage.indexOf(inflectionNode) + 1 : 0
  const isOwn = (node?: MessageNode) => {
    const writer = node?.extras?.personaContext
    // Outside of crews, only an isolated reply counts as the persona's own.
    return crewContext ? writer?.id === crewContext.personaId : writer?.isolateResponse === true && writer.id === personaContext?.id
  }

  const nodes = lineage.filter((node, index) => {
    if (index < start)
      return false
    if (turn.includes(node))
      return true
    if (node.extras?.hiddenFromCrewContext)
      return false
    // Hides others' replies, also from before the crew was made independent.
    if (crewContext?.contextMode === 'independent' && node.role === ASSISTANT_ROLE && !isOwn(node))
      return false
    const reply = lineage[index + 1]
    return !isIsolated(node) || isOwn(node) || (node.role === USER_ROLE && isOwn(reply))
  })
  // The prompt to the first persona of a crew repeats the user's own words, which stand right before it.
  const [question] = turn
  const previous = nodes.at(-turn.length - 1)
  const repeats = question?.extras?.hiddenFromCrewContext && previous?.role === USER_ROLE
    && getMessageContentText(previous.content) === getMessageContentText(question.content)
  const kept = repeats ? nodes.filter(node => node !== previous) : nodes
  const isFollowUp = question?.extras?.hiddenFromCrewContext && !repeats
  const asked = isFollowUp ? kept.findLast(isUserPrompt) : undefined
  return { nodes: kept, leastCount: asked ? kept.length - kept.indexOf(asked) : turn.length, inflectionNode }
}

/** Keeps the latest messages. The list begins with the newest. */
export function limitScopedMessageNodes(nodes: MessageNode[], count: number | undefined): MessageNode[] {
  if (!count)
    return nodes
  const [newest, previous, ...earlier] = nodes.slice(0, count)
  return newest?.role === USER_ROLE && previous?.role === USER_ROLE ? [newest, ...earlier] : nodes.slice(0, count)
}
