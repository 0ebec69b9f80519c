/** How much code is worth highlighting, and when. A view's settings may say otherwise. */
export const lazyHighlightDefaults = {
  rootMargin: '600px 0px',
  /** Longer blocks stay plain. */
  maxBlockCharsHighlight: 100_000,
}
