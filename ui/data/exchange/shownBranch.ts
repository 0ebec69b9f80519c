import type { ConversationTextChatSplitRow, ConversationTextMessageRow } from '../schema/schema.ts'
import { ROOT_NODE_PREFIX } from '#ui/core/conversations/messageRoles.ts'

/** The branch of a chat that is on screen, told without ids, which mean nothing in another workspace. */

type Choices = Record<string, number>

/** From the top down, each message with its place among its siblings. `choose` answers the place below a node. */
function follow(splitId: string, messages: readonly ConversationTextMessageRow[], choose: (nodeId: string, depth: number) => number | undefined) {
  const byParent = Map.groupBy(messages, ({ branchParentId }) => branchParentId)
  const steps: { nodeId: string, place: number }[] = []
  let nodeId = ROOT_NODE_PREFIX + splitId
  for (let siblings = byParent.get(null); siblings; siblings = byParent.get(nodeId)) {
    const chosen = choose(nodeId, steps.length) ?? 0
    // As on screen, the last branch takes the place of one that is gone.
    const place = chosen in siblings ? chosen : siblings.length - 1
    steps.push({ nodeId, place })
    nodeId = siblings[place]!.id
  }
  return steps
}

export function placesOfShownBranch(
  { id, extras }: Pick<ConversationTextChatSplitRow, 'id' | 'extras'>,
  messages: readonly ConversationTextMessageRow[],
): number[] {
  return follow(id, messages, nodeId => extras?.activeLineagePath?.[nodeId]).map(({ place }) => place)
}

/** The same branch as the user's choices at the forks of an imported chat. The places come from a file, so they may be anything. */
export function choicesAlong(places: unknown, splitId: string, messages: readonly ConversationTextMessageRow[]): Choices | null {
  if (!Array.isArray(places))
    return null
  const steps = follow(splitId, messages, (_, depth) => Number(places[depth]) || 0)
  return Object.fromEntries(steps.filter(({ place }) => place > 0).map(({ nodeId, place }) => [nodeId, place]))
}
