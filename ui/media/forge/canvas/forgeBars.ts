import { shallowReactive } from 'vue'

/** In the bar above each canvas, by its split: where the document shows its controls. The bar may come later than the document. */
export const forgeBars = shallowReactive(new Map<string, HTMLElement>())
