import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { shallowReactive } from 'vue'

/** Replies whose model is searching the web by itself. */
export const searchingReplies = shallowReactive(new Set<string>())

/** Only amid a reply: before its first words, the reply itself says what it waits for. */
export const isSearchingAmidReply = ({ id, content }: MessageNode): boolean => searchingReplies.has(id) && Array.isArray(content) && content.length > 0
