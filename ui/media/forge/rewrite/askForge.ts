import type { InjectionKey } from 'vue'
import type { Result } from '#ui/core/result.ts'

interface ForgeQuestion {
  prompt: string
  /** The chat's own model answers, not the one for rewrites. */
  isOfChat?: boolean
  signal: AbortSignal
  onText?: (text: string) => void
}

/** Asks a model about the document as it stands on the page, with the conversation before it. */
export type AskForge = (question: ForgeQuestion) => Promise<Result<{ message: string }>>

export const ASK_FORGE: InjectionKey<AskForge> = Symbol('ASK_FORGE')
