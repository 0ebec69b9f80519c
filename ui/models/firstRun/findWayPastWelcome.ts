import type { RouteLocationRaw } from 'vue-router'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { hasAnyModelProvider } from '../registry/hasAnyModelProvider.ts'

/** Users who have a model begin a conversation, and so do all whose models cannot be read. */
export async function findWayPastWelcome(): Promise<RouteLocationRaw | undefined> {
  return await hasAnyModelProvider({ whenUnreadable: true }) ? conversationRoute({}) : undefined
}
