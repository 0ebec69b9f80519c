const waiting = new Set<() => void>()
let isPlanned = false

/** Drawing what the tasks change costs more than the tasks themselves, and has to fit between two frames. */
const MOST_PER_FRAME = 20

function work(): void {
  let count = 0
  for (const task of waiting) {
    if (count++ === MOST_PER_FRAME)
      break
    waiting.delete(task)
    task()
  }
  isPlanned = waiting.size > 0
  if (isPlanned)
    requestAnimationFrame(() => requestIdleCallback(work))
}

/** Does something once the page has nothing else to do. Thousands may ask for it at once. Answers how to call it off. */
export function whenIdle(task: () => void): () => void {
  waiting.add(task)
  if (!isPlanned)
    requestIdleCallback(work)
  isPlanned = true
  return () => waiting.delete(task)
}
