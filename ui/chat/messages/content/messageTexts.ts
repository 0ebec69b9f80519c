import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { makeReadable } from '#ui/chat/render/copySelectedText.ts'
import { stripSourceMarkersFromText } from '#ui/chat/render/sourceMarkers.ts'
import { ASSISTANT_ROLE } from '#ui/core/constants/messages.ts'
import { getMessageContentText } from '#ui/data/branches/messageContent.ts'

/** A message as it reads, in markdown. */
export function readableMarkdown({ role, content }: MessageNode): string {
  const text = getMessageContentText(content)
  return role === ASSISTANT_ROLE ? stripSourceMarkersFromText(text) : text
}

/** The rendered text as one takes it along. */
export function readableHtml(message: Element | null | undefined): string {
  const texts = [...message?.querySelectorAll('.message-text') ?? []].map((text) => {
    const copy = text.cloneNode(true) as Element
    makeReadable(copy)
    return copy.innerHTML
  })
  return texts.join('\n')
}
