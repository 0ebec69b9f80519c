import type { Directive } from 'vue'
import type { PopupSide } from './overlays/popupPlacement.ts'
import { isModifier, modifierSymbol } from '#ui/core/typing/keyBinding.ts'
import { placePopup } from './overlays/popupPlacement.ts'

interface HintOptions {
  content?: string
  /** Milliseconds of rest before the hint shows. */
  delay?: number
  placement?: PopupSide
  /** Keys that do the same as the element; modifiers as bindings have them. */
  keys?: string[]
}
export type HintValue = string | HintOptions | undefined | null

const DEFAULT_DELAY = 400
const ID = 'floating-hint'
const hints = new WeakMap<HTMLElement, HintOptions>()

/** One tooltip for the whole page: at most one is ever read. */
let tooltip: HTMLElement | undefined
let owner: HTMLElement | undefined
let waiting: HTMLElement | undefined
let timer: ReturnType<typeof setTimeout> | undefined

function hide(): void {
  clearTimeout(timer)
  tooltip?.remove()
  if (owner?.getAttribute('aria-describedby') === ID)
    owner.removeAttribute('aria-describedby')
  owner = undefined
  waiting = undefined
}

function onKeydown(event: KeyboardEvent): void {
  if (event.key === 'Escape')
    hide()
}

function createTooltip(): HTMLElement {
  window.addEventListener('vorn:hide-floating-tooltips', hide)
  window.addEventListener('scroll', hide, { capture: true, passive: true })
  window.addEventListener('keydown', onKeydown, true)
  const element = document.createElement('div')
  element.id = ID
  element.role = 'tooltip'
  element.className = 'pointer-events-none fixed z-10000 flex w-max max-w-80 items-start gap-1.5 rounded-sm bg-inverted px-2 py-1 text-xs whitespace-pre-line wrap-anywhere text-inverted shadow-sm'
  return element
}

function show(element: HTMLElement): void {
  const { content = '', keys = [], placement = 'bottom' } = hints.get(element) ?? {}
  if (!element.isConnected || (!content && !keys.length))
    return
  hide()
  tooltip ??= createTooltip()
  // Names of files, models and people are shown here: always as text, never as markup.
  const text = Object.assign(document.createElement('span'), { className: 'line-clamp-6 [unicode-bidi:plaintext]', dir: 'auto', textContent: content })
  tooltip.replaceChildren(text)
  for (const key of keys) {
    tooltip.append(
      Object.assign(document.createElement('kbd'), {
        className: 'shrink-0 rounded-sm px-1 font-sans text-2xs ring ring-muted',
        textContent: isModifier(key) ? modifierSymbol(key) : key,
      }),
    )
  }
  document.body.append(tooltip)
  owner = element
  if (content && !element.hasAttribute('aria-describedby') && element.getAttribute('aria-label') !== content)
    element.setAttribute('aria-describedby', ID)

  const place = placePopup({
    target: element.getBoundingClientRect(),
    popup: { width: tooltip.offsetWidth, height: tooltip.offsetHeight },
    viewport: { width: document.documentElement.clientWidth, height: document.documentElement.clientHeight },
    position: placement,
    margin: 6,
  })
  for (const edge of ['top', 'right', 'bottom', 'left'] as const)
    tooltip.style[edge] = place.inset[edge] === undefined ? 'auto' : `${place.inset[edge]}px`
  tooltip.style.translate = place.translate
}

function wait(event: Event): void {
  const element = event.currentTarget as HTMLElement
  if (event.type === 'focus' && !element.matches(':focus-visible'))
    return
  clearTimeout(timer)
  waiting = element
  timer = setTimeout(show, hints.get(element)?.delay ?? DEFAULT_DELAY, element)
}

function store(element: HTMLElement, value: HintValue): void {
  hints.set(element, typeof value === 'string' ? { content: value } : value ?? {})
}

/** For elements that no template made, such as the buttons in rendered text. */
export function addHint(element: HTMLElement, value: HintValue): void {
  store(element, value)
  element.addEventListener('pointerenter', wait)
  element.addEventListener('focus', wait)
  for (const event of ['pointerleave', 'blur'])
    element.addEventListener(event, hide)
  // The hint of a button that does nothing now may say why.
  element.addEventListener('pointerdown', () => element.ariaDisabled === 'true' || hide())
}

/** `v-hint="text"` or `v-hint="{ content, delay, placement }"`: a tooltip on hover and on keyboard focus. */
export const vHint: Directive<HTMLElement, HintValue> = {
  mounted: (element, { value }) => addHint(element, value),
  updated(element, { value }) {
    store(element, value)
  },
  beforeUnmount(element) {
    if (owner === element || waiting === element)
      hide()
  },
}
