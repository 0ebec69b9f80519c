/** `distance`: pixels from the middle of the visible part. */
type Report = (isNear: boolean, distance: number) => void

interface Watch { observer: IntersectionObserver, reports: Map<Element, Report> }

/** One observer for all elements of a list: thousands of observers would be slow. */
const watches = new WeakMap<Element | Document, Map<string, Watch>>()

const middleOf = (rect: DOMRectReadOnly | null) => rect ? rect.top + rect.height / 2 : 0

function createWatch(root: Element | null, margin: string): Watch {
  const reports = new Map<Element, Report>()
  const observer = new IntersectionObserver((entries) => {
    for (const { isIntersecting, target, boundingClientRect, rootBounds } of entries)
      reports.get(target)?.(isIntersecting, Math.abs(middleOf(boundingClientRect) - middleOf(rootBounds)))
  }, { root, rootMargin: margin })
  return { observer, reports }
}

/** Reports when an element comes near the visible part of its list, and when it leaves it. Answers how to stop. */
export function watchNearness(element: Element, margin: string, report: Report): () => void {
  const root = element.closest('.overflow-y-thin')
  const ofRoot = watches.get(root ?? document) ?? new Map<string, Watch>()
  watches.set(root ?? document, ofRoot)
  const watch = ofRoot.get(margin) ?? createWatch(root, margin)
  ofRoot.set(margin, watch)
  watch.reports.set(element, report)
  watch.observer.observe(element)
  return () => {
    watch.reports.delete(element)
    watch.observer.unobserve(element)
  }
}
