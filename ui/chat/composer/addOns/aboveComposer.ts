import type { PopoverProps } from '@nuxt/ui'

/** Where a split's pop-ups stand: above its composer, in line with their button. What is written there stays readable, also when it grows. */
export function aboveComposer(splitId: string, findButton: () => HTMLElement | null | undefined): PopoverProps['content'] {
  const findComposer = () => document.getElementById(`chatSplit-${splitId}`) ?? undefined
  /** Where the button stood last: once a file has been read, a new one takes its place, and the old one would be in the window's corner. */
  let place = new DOMRect()
  const reference = {
    getBoundingClientRect(): DOMRect {
      const button = findButton()
      if (button?.isConnected)
        place = button.getBoundingClientRect()
      const { left, top, width } = place
      return new DOMRect(left, Math.min(top, findComposer()?.getBoundingClientRect().top ?? top), width, 0)
    },
    get contextElement(): Element | undefined {
      return findComposer()
    },
  }
  return { side: 'top', align: 'start', sideOffset: 4, collisionPadding: 8, reference }
}
