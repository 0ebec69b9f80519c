import type { ChatSplit } from '../session/chatSplit.ts'
import { shallowReactive } from 'vue'
import { defineScopedStore } from './scopedStore.ts'

/** What the user has not chosen in a new split: the usual model, and what comes from the project. Next time it may differ. */
export const useGivenOptions = defineScopedStore(() => shallowReactive<Partial<ChatSplit>>({}))
