import { watch } from 'vue'

/** Nobody reads a question in less time: an earlier key was meant for something else. */
const READING_TIME = 500
const STEP = 100

/** Answers whether the question can have been read by now. The time begins anew when `question` changes. */
export function useReadingTime(question: () => unknown = () => true): () => boolean {
  let shownFor = 0
  const hasBeenShown = () => shownFor >= READING_TIME
  // While the page stands still, it draws nothing and keys wait: however long that takes, it counts as one step.
  watch(question, (_, before, onCleanup) => {
    shownFor = 0
    const counting = setInterval(() => {
      // Nobody reads in a hidden window.
      shownFor += document.hidden ? 0 : STEP
      if (hasBeenShown())
        clearInterval(counting)
    }, STEP)
    onCleanup(() => clearInterval(counting))
  }, { immediate: true })
  return hasBeenShown
}
