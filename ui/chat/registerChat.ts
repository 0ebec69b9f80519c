import { registerRoutes } from '#ui/core/routes.ts'

/** The page of conversations, old and new. */
export function registerChat(): void {
  registerRoutes([{ path: '/c/t/:conversationId', layout: 'shell', page: () => import('./page/ConversationPage.vue') }])
}
