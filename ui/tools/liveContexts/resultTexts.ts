import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { findLiveContextResultsByIds } from '#ui/data/conversations/messageSideRows.ts'

/** What was fetched for a prompt, with the instructions that belong to it, as far as the user has it selected. */
export async function liveContextTexts(
  node: MessageNode,
  _signal?: AbortSignal,
  reply?: Pick<MessageNode, 'liveContextResultsIds'>,
): Promise<string | undefined> {
  const ids = node.liveContextResultsIds ?? reply?.liveContextResultsIds
  if (!ids?.length)
    return undefined
  const found = await findLiveContextResultsByIds(ids)
  const rows = found.isOk ? found.value.filter(({ isSelected }) => isSelected) : []
  const texts = rows.map(({ data }) => [
    data?.prompt,
    data?.content,
    data?.content && data.fetchedAt && `This was fetched on ${data.fetchedAt}.`,
  ].filter(text => text?.trim()).join('\n'))
  return texts.filter(Boolean).join('\n\n') || undefined
}
