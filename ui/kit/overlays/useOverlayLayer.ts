import { onScopeDispose, ref, watch } from 'vue'
import { useOverlayStack } from '#ui/core/page/overlayStack.ts'
import { menuOpener } from '../menus/menuOpener.ts'

interface OverlayLayerOptions {
  name: string
  type: string
  isOpen: () => boolean
  closeOnEscape?: () => boolean
  /** Whether a press beside the overlay closes it. */
  dismissableMask?: () => boolean
}

/** How long the second half of a double click may take, in milliseconds. */
const DOUBLE_CLICK = 500

/** Holds an overlay's place in the stack while it is open; `content` keeps Escape from closing any but the top one. */
export function useOverlayLayer({ name, type, isOpen, closeOnEscape = () => true, dismissableMask = () => true }: OverlayLayerOptions) {
  const { registerOverlay, unregisterOverlay, isTopOverlay } = useOverlayStack()
  const opening = ref(0)
  let handle: ReturnType<typeof registerOverlay> | undefined

  function leave(): void {
    if (handle !== undefined)
      unregisterOverlay(handle)
    handle = undefined
  }

  let opener: HTMLElement | null = null
  let openedAt = 0

  watch(isOpen, (open) => {
    leave()
    if (!open)
      return
    opening.value++
    openedAt = performance.now()
    handle = registerOverlay({ name, type })
    opener = menuOpener()
  }, { immediate: true })
  onScopeDispose(leave)

  const canEscape = (): boolean => handle !== undefined && isTopOverlay(handle) && closeOnEscape()
  return {
    canEscape,
    /** For the dialog's `key`: a dialog lies where it was when mounted, so each opening mounts it anew, on top. */
    opening,
    /** For the `content` property of the control kit's dialogs. */
    content: {
      onEscapeKeyDown(event: KeyboardEvent) {
        if (!canEscape())
          event.preventDefault()
      },
      // The second half of a double click lands outside of the overlay that the first half opened, and would close it.
      onPointerDownOutside(event: Event) {
        if (!dismissableMask() || performance.now() - openedAt < DOUBLE_CLICK)
          event.preventDefault()
      },
      // The focus goes to the first field, else to the overlay itself: not to the close button.
      onOpenAutoFocus(event: Event) {
        const overlay = event.target as HTMLElement
        event.preventDefault()
        const field = overlay.querySelector<HTMLElement>(
          '[autofocus], [data-slot="body"] :is(input, textarea, [role="combobox"]):not(:disabled, [type="file"])',
        )
        ;(field ?? overlay).focus()
      },
      onCloseAutoFocus(event: Event) {
        // If the user already writes elsewhere while the overlay fades, the focus stays there.
        const focused = document.activeElement
        if (focused && focused !== document.body && !(event.target as Element).contains(focused))
          return event.preventDefault()
        if (!opener?.isConnected)
          return
        event.preventDefault()
        opener.focus()
      },
    },
  }
}
