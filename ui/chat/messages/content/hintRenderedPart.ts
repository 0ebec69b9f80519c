import { addHint } from '#ui/kit/hint.ts'

const HINTED = '.shiki-pre-topbar-actions button, .vorn-code-collapsed-button, .file-link, .remote-picture'
/** What the button does with Alt is too much for a hint. */
const REMARK = /\s*\(Alt:.*\)$/
const hinted = new WeakSet<Element>()

/**
 * Gives the button under the pointer or the focus its tooltip, and a file name its whole path. Listen in the
 * capturing phase, so that the tooltip is there before the element gets the event.
 */
export function hintRenderedPart({ target }: Event): void {
  const part = target instanceof Element ? target.closest<HTMLElement>(HINTED) : null
  const text = part?.dataset.filePathRaw || part?.dataset.hint || part?.title
  if (!part || !text || hinted.has(part))
    return
  hinted.add(part)
  part.removeAttribute('title')
  addHint(part, { content: text.replace(REMARK, ''), delay: 300, placement: 'top' })
}
