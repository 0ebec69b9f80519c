import { shallowReactive } from 'vue'

/**
 * Messages whose code stays open until the page is loaded anew: the user has watched them being written, or
 * has opened a block. Their views may be made anew meanwhile, such as by an edit.
 */
export const messagesWithOpenCode = shallowReactive(new Set<string>())
