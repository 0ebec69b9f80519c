import { addHint } from '#ui/kit/hint.ts'

const BUTTONS = '.shiki-pre-topbar-actions button, .vorn-code-collapsed-button'
/** What else the button does is more than a hint should say. */
const REMARK = /\s*\(Alt:.*\)$/
const hinted = new WeakSet<Element>()

/** Gives the button under the pointer or the focus its tooltip. Listen in the capturing phase, before the button hears of it. */
export function hintCodeButton({ target }: Event): void {
  const button = target instanceof Element ? target.closest<HTMLElement>(BUTTONS) : null
  const text = button?.dataset.hint || button?.title
  if (!button || !text || hinted.has(button))
    return
  hinted.add(button)
  button.removeAttribute('title')
  addHint(button, { content: text.replace(REMARK, ''), delay: 300, placement: 'top' })
}
