import type { PopoverProps } from '@nuxt/ui'

/** Where a split's pop-ups stand: above its composer, in line with their button. What is written there stays readable, also when it grows. */
export function aboveComposer(splitId: string, findButton: () => HTMLElement | null | undefined): PopoverProps['content'] {
  const findComposer = () => document.getElementById(`chatSplit-${splitId}`) ?? undefined
  const reference = {
    getBoundingClientRect(): DOMRect {
      const { left = 0, top = 0, width = 0 } = findButton()?.getBoundingClientRect() ?? {}
      return new DOMRect(left, Math.min(top, findComposer()?.getBoundingClientRect().top ?? top), width, 0)
    },
    get contextElement(): Element | undefined {
      return findComposer()
    },
  }
  return { side: 'top', align: 'start', sideOffset: 4, collisionPadding: 8, reference }
}
