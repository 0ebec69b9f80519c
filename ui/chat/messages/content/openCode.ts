import { shallowReactive } from 'vue'

/**
 * Messages whose code does not fold by itself until the page is loaded anew: one has watched them being written,
 * or has opened a block. They may leave the page meanwhile, and an edit draws them anew.
 */
export const messagesWithOpenCode = shallowReactive(new Set<string>())
