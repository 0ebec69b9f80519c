import { ASSISTANT_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { textOfMessage } from '#ui/data/conversations/messageContent.ts'
import { sourcesIn, withCitedSources } from '../../citations/citedSources.ts'
import { stripSourceMarkersFromText } from '../../citations/sourceMarkers.ts'
import { makeReadable } from '../../copying/makeReadable.ts'
import { nestFences } from '../../render/nestFences.ts'
import { useRendererStore } from '../../render/rendererStore.ts'

/** A message as the user reads it, in markdown. */
export function readableMarkdown(message: Parameters<typeof textOfMessage>[0] & { role: string }): string {
  const text = textOfMessage(message)
  return message.role === ASSISTANT_ROLE ? stripSourceMarkersFromText(text) : text
}

let commonFormulas: typeof import('../../copying/withCommonFormulas.ts') | undefined
/** Brings the parser of markdown, without which the page is there sooner. */
export const loadCommonFormulas = async () => commonFormulas ??= await import('../../copying/withCommonFormulas.ts')

/** The same for copies and exports: with its sources, and with formulas that other programs can read. */
export async function portableMarkdown(message: Parameters<typeof readableMarkdown>[0]): Promise<string> {
  const text = readableMarkdown(message)
  if (message.role !== ASSISTANT_ROLE)
    return withCitedSources(text, sourcesIn(message))
  const { withCommonFormulas } = await loadCommonFormulas()
  return withCitedSources(withCommonFormulas(text), sourcesIn(message))
}

/** The rendered text, to be copied. */
export function readableHtml(message: Element | null | undefined): string {
  const texts = [...message?.querySelectorAll('.message-text') ?? []].map((text) => {
    const copy = text.cloneNode(true) as Element
    makeReadable(copy)
    return copy.innerHTML
  })
  return texts.join('\n')
}

/** The same for a message that the page has not drawn as a whole. */
export async function renderReadableHtml(message: Parameters<typeof readableMarkdown>[0]): Promise<string> {
  const isPrompt = message.role !== ASSISTANT_ROLE
  const copy = document.createElement('div')
  copy.classList.toggle('is-prompt', isPrompt)
  copy.innerHTML = await useRendererStore().renderMarkdownAsHtml(nestFences(readableMarkdown(message), false), false, { isPrompt, isMathMl: true })
  makeReadable(copy)
  return copy.innerHTML
}
