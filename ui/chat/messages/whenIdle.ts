const waiting: (() => void)[] = []

/** What the page draws of them costs more than the tasks themselves, and has to fit between two frames. */
const MOST_PER_FRAME = 20

function work(): void {
  waiting.splice(0, MOST_PER_FRAME).forEach(task => task())
  if (waiting.length > 0)
    requestAnimationFrame(() => requestIdleCallback(work))
}

/** Does something once the page has nothing else to do. Thousands may ask for it at once. */
export function whenIdle(task: () => void): void {
  if (waiting.push(task) === 1)
    requestIdleCallback(work)
}
