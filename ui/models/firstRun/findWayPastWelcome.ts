import type { RouteLocationRaw } from 'vue-router'
import { conversationRoute } from '#ui/core/conversationRoute.ts'
import { hasAnyModelProvider } from '../registry/hasAnyModelProvider.ts'

/** Whoever has a model begins a conversation. Nobody is greeted as new because a reading fails. */
export const findWayPastWelcome = async (): Promise<RouteLocationRaw | undefined> => await hasAnyModelProvider({ whenUnreadable: true }) ? conversationRoute({}) : undefined
