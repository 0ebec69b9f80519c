import type { Room } from '#ui/core/room.ts'

/** Conversations: their page, the splits in it, and all that a prompt goes through. */
export const chat: Room = {
  name: 'chat',
  pages: [{ path: '/c/t/:conversationId', layout: 'shell', page: () => import('./page/ConversationPage.vue') }],
}
