/*
 * Puts a handle into each dialog and turns a pull at it into a width and a height. An observer
 * asks for a scan, which adds missing handles and removes stale ones. A press on a handle fills
 * `running`, moves update the next size in it, applySize writes that size at most once a frame,
 * and finish clears up. There is one pull at a time. Each installation keeps its own handles, so
 * take one back before installing again.
 */
import { h, render, withDirectives } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { vHint } from '../hint.ts'

const DIALOG = '.resizable-dialog'
const MAXIMIZED = 'dialog-maximized'
const HANDLE = 'vorn-dialog-resize-handle'
const ACTIVE = 'vorn-dialog-resize-active'
const LEAST = { width: 320, height: 220 }
const WINDOW_MARGIN = 24
/**
 * Floor for the upper limit in a tiny window: at a width of 100 the limit is 160, not 76.
 */
const LEAST_BOUND = { width: 160, height: 120 }

export interface DialogSize { width: number, height: number }
interface Travel { dx: number, dy: number, isProportional: boolean }

/** The size after a pull at the corner: never below what a dialog needs, nor above what the window shows. */
export function resizeDialog(start: DialogSize, { dx, dy, isProportional }: Travel, screen: DialogSize): DialogSize {
  // On a tie the horizontal way wins. Both sides change by the same number of pixels, so 400 by
  // 300 becomes 440 by 340 and the ratio is not kept.
  const larger = Math.abs(dy) > Math.abs(dx) ? dy : dx
  const travel = isProportional ? { width: larger, height: larger } : { width: dx, height: dy }
  const sizeOf = (side: 'width' | 'height') => {
    const most = Math.max(LEAST_BOUND[side], screen[side] - WINDOW_MARGIN)
    // The lower limit may not exceed the upper one: in a window 300 wide the most is 276, which
    // then also replaces the least width of 320.
    return Math.round(Math.min(most, Math.max(Math.min(most, LEAST[side]), start[side] + travel[side])))
  }
  return { width: sizeOf('width'), height: sizeOf('height') }
}

function Handle() {
  return withDirectives(
    h('button', { 'type': 'button', 'class': HANDLE, 'tabindex': -1, 'aria-label': t('kit.dialog.resize') }),
    [[vHint, { content: t('kit.dialog.resizeHint'), delay: 700 }]],
  )
}

/**
 * Vue renders into a holder of its own and leaves the dialog's content alone. Rendering null into
 * the same holder later unmounts the button together with its hint.
 */
function drawHandle(): HTMLElement {
  const holder = Object.assign(document.createElement('div'), { className: 'contents' })
  render(h(Handle), holder)
  return holder
}

/** Gives every dialog a corner to pull. Answers the way to take it all back. */
export function installDialogResize(): () => void {
  const holders = new Map<Element, HTMLElement>()
  const listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  let scanFrame = 0
  let sizeFrame = 0
  let running:
    | { dialog: HTMLElement, pointerId: number, x: number, y: number, start: DialogSize, next: DialogSize, cursor: string, userSelect: string }
    | undefined

  function scan(): void {
    scanFrame = 0
    // A handle is stale if its dialog has left the page or no longer contains the holder. Removing
    // the entry first lets the loop below give a dialog that is still there a new handle.
    for (const [dialog, holder] of holders) {
      if (!dialog.isConnected || holder.parentNode !== dialog) {
        render(null, holder)
        holder.remove()
        holders.delete(dialog)
      }
    }
    for (const dialog of document.querySelectorAll(DIALOG)) {
      if (!holders.has(dialog)) {
        const holder = drawHandle()
        holders.set(dialog, holder)
        dialog.append(holder)
      }
    }
  }

  function applySize(): void {
    sizeFrame = 0
    if (running)
      Object.assign(running.dialog.style, { width: `${running.next.width}px`, height: `${running.next.height}px` })
  }

  function finish(): void {
    if (!running)
      return
    // The waiting frame is replaced by a direct call, so the last move is not lost. The call also
    // sets `sizeFrame` to 0; the number of a cancelled frame would block every later request.
    cancelAnimationFrame(sizeFrame)
    applySize()
    const { dialog, cursor, userSelect } = running
    // Cleared before the event goes out, so that listeners already find the pull ended.
    running = undefined
    dialog.classList.remove(ACTIVE)
    Object.assign(document.body.style, { cursor, userSelect })
    window.dispatchEvent(new CustomEvent('vorn:dialog-resize-end', { detail: { dialog } }))
  }

  document.addEventListener('pointerdown', (event) => {
    const dialog = (event.target as Element).closest(`.${HANDLE}`)?.closest<HTMLElement>(DIALOG)
    if (event.button !== 0 || running || !dialog || dialog.classList.contains(MAXIMIZED))
      return
    event.preventDefault()
    // Caught on the document in the capture phase, so the press never reaches the listeners of the
    // dialog below.
    event.stopPropagation()
    window.dispatchEvent(new Event('vorn:hide-floating-tooltips'))
    const start = { width: dialog.offsetWidth, height: dialog.offsetHeight }
    // The body's own inline values, put back by finish; they must be read before the pull
    // overwrites them.
    const { cursor, userSelect } = document.body.style
    running = { dialog, pointerId: event.pointerId, x: event.clientX, y: event.clientY, start, next: start, cursor, userSelect }
    dialog.classList.add(ACTIVE)
    // The kit gives a dialog its width as a limit; from now on its own size counts.
    Object.assign(dialog.style, { maxWidth: 'none', maxHeight: 'none' })
    // Fixes the present size at once, as the dialog could otherwise jump when its limits are
    // lifted.
    applySize()
    Object.assign(document.body.style, { cursor: 'nwse-resize', userSelect: 'none' })
    window.dispatchEvent(new CustomEvent('vorn:dialog-resize-start', { detail: { dialog } }))
  }, options)

  document.addEventListener('pointermove', (event) => {
    // Without a pull the right side is undefined, which no pointer matches; below this line
    // `running` is set.
    if (event.pointerId !== running?.pointerId)
      return
    // No button held means that the release was missed, for example outside of the window.
    if (event.buttons === 0 || !running.dialog.isConnected || running.dialog.classList.contains(MAXIMIZED))
      return finish()
    event.preventDefault()
    // Measured from the press and not from the last move, so that rounding and limits do not add
    // up over a long pull.
    const travel = { dx: event.clientX - running.x, dy: event.clientY - running.y, isProportional: event.shiftKey }
    running.next = resizeDialog(running.start, travel, { width: window.innerWidth, height: window.innerHeight })
    // Several moves before the next frame share one request, and the frame writes the newest size.
    sizeFrame ||= requestAnimationFrame(applySize)
  }, options)

  for (const end of ['pointerup', 'pointercancel'] as const)
    document.addEventListener(end, event => event.pointerId === running?.pointerId && finish(), options)
  window.addEventListener('blur', finish, { signal: listening.signal })

  const observer = new MutationObserver(() => { scanFrame ||= requestAnimationFrame(scan) })
  // Dialogs are drawn right under the body, so that a growing conversation causes no scan.
  observer.observe(document.body, { childList: true })
  // The observer reports only later changes, so dialogs that are already open get their handles
  // here.
  scan()

  return () => {
    // Ends a running pull first, while its dialog and the saved body styles are at hand. The
    // observer stops before the frame is cancelled, so no new scan can be requested in between.
    finish()
    observer.disconnect()
    cancelAnimationFrame(scanFrame)
    listening.abort()
    for (const holder of holders.values()) {
      render(null, holder)
      holder.remove()
    }
    holders.clear()
  }
}
