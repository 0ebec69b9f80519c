import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { stripSourceMarkersFromText } from '#ui/chat/render/sourceMarkers.ts'
import { ASSISTANT_ROLE } from '#ui/core/constants/messages.ts'
import { getMessageContentText } from '#ui/data/branches/messageContent.ts'

/** A message as it reads, in markdown. */
export function readableMarkdown({ role, content }: MessageNode): string {
  const text = getMessageContentText(content)
  return role === ASSISTANT_ROLE ? stripSourceMarkersFromText(text) : text
}

/** The rendered text without the bars and buttons that only serve on the page. */
export function readableHtml(message: Element | null | undefined): string {
  const texts = [...message?.querySelectorAll('.message-text') ?? []].map((text) => {
    const copy = text.cloneNode(true) as Element
    copy.querySelectorAll('.shiki-pre-topbar, .vorn-code-collapsed-bar').forEach(element => element.remove())
    copy.querySelectorAll<HTMLElement>('pre, [data-code-content]').forEach(element => element.style.removeProperty('display'))
    return copy.innerHTML
  })
  return texts.join('\n')
}
