import { t } from '#ui/core/i18n/i18n.ts'
import { spokenNews } from '#ui/core/notices/spokenNews.ts'
import { copyOrTell } from '#ui/core/system/clipboard.ts'
import { copySelectedText } from '../copying/copySelectedText.ts'
import { endSelectionAtEdge } from '../copying/endSelectionAtEdge.ts'

const COPIED_MS = 3000

const contentOf = (pre: Element | null | undefined) => pre?.querySelector<HTMLElement>('[data-code-content]')

async function copyCode(pre: Element | null | undefined, button?: Element): Promise<void> {
  // Git refuses a patch whose last line does not end. A command would run when it is pasted.
  const end = pre?.querySelector('.language-diff, .language-patch') ? '\n' : ''
  if (!await copyOrTell((contentOf(pre)?.textContent ?? '') + end))
    return
  spokenNews.value = t('copiedToClipboard.summary')
  button?.classList.add('copied')
  setTimeout(() => button?.classList.remove('copied'), COPIED_MS)
}

export const isCodeCollapsed = (pre: HTMLElement): boolean => pre.dataset.collapsed === '1' || pre.style.display === 'none'

/** Hides or shows a block's code and tells the view around it. */
export function setCodeCollapsed(pre: HTMLElement, isCollapsed: boolean): void {
  const container = pre.closest('.vorn-code-container')
  const bar = container?.querySelector<HTMLElement>('[data-collapsed-bar]')
  const display = isCollapsed ? 'none' : ''
  pre.style.display = display
  contentOf(pre)?.style.setProperty('display', display)
  if (isCollapsed)
    pre.dataset.collapsed = '1'
  else
    delete pre.dataset.collapsed
  if (bar)
    bar.style.display = isCollapsed ? 'flex' : 'none'
  container?.dispatchEvent(new Event(isCollapsed ? 'vorn-code-collapsed' : 'vorn-code-expanded', { bubbles: true }))
}

/** A link to a place in the same text, such as a footnote. */
function followInText(link: Element): void {
  const name = link.getAttribute('href')!.slice(1).replace(/^user-content-/, '')
  const target = name && link.closest('.prose')?.querySelector(`[id="${CSS.escape(`user-content-${name}`)}"]`)
  if (target)
    target.scrollIntoView({ block: 'center' })
}

/** Fetches a picture from elsewhere, now that the reader asked for it. */
function showPicture(card: HTMLElement): void {
  const picture = new Image()
  picture.alt = card.dataset.alt ?? ''
  picture.referrerPolicy = 'no-referrer'
  picture.src = card.dataset.picture!
  card.replaceWith(picture)
}

function onClick(event: MouseEvent): void {
  const target = event.target instanceof Element ? event.target : undefined
  const card = target?.closest<HTMLElement>('.prose .remote-picture')
  if (card) {
    // The card may stand in a link.
    event.preventDefault()
    showPicture(card)
    return
  }
  const link = target?.closest('.prose a[href^="#"]')
  if (link) {
    event.preventDefault()
    followInText(link)
    return
  }
  const container = target?.closest('.vorn-code-container')
  const pre = container?.querySelector<HTMLElement>('pre')
  if (!target || !pre)
    return
  const button = target.closest('button')
  if (button?.matches('.copy-code-button'))
    void copyCode(pre, button)
  else if (event.altKey)
    void copyCode(pre)
  if (button?.matches('.toggle-code-button') || (button?.matches('.vorn-code-collapsed-button') && !event.altKey)) {
    setCodeCollapsed(pre, !isCodeCollapsed(pre))
    // The pressed button is hidden now: the other one takes the focus.
    container!.querySelector<HTMLElement>(isCodeCollapsed(pre) ? '.vorn-code-collapsed-button' : '.toggle-code-button')?.focus({ preventScroll: true })
    if (isCodeCollapsed(pre))
      container!.scrollIntoView({ block: 'nearest' })
  }
}

/** Serves the buttons and the selected text of all rendered markdown on the page. Asking twice changes nothing. */
export function listenToRenderedMarkdown(page: Document): void {
  page.addEventListener('click', onClick)
  page.addEventListener('copy', copySelectedText)
  page.addEventListener('pointerup', endSelectionAtEdge)
}
