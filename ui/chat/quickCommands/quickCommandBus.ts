import type { QuickCommand, QuickCommandAction, QuickCommandContext } from './quickCommand.ts'
import { onScopeDispose } from 'vue'

export interface QuickCommandEvent { command: QuickCommand, context: QuickCommandContext, timestamp: number }

interface Subscription { action: QuickCommandAction | '*', handler: (event: QuickCommandEvent) => unknown, splitId?: string }

/** Hands a command to the split in which it was run. */
class QuickCommandBus {
  #subscriptions = new Map<string, Subscription>()
  #count = 0

  subscribe(action: Subscription['action'], handler: Subscription['handler'], splitId?: string): string {
    const id = `sub_${++this.#count}`
    this.#subscriptions.set(id, { action, handler, splitId })
    return id
  }

  unsubscribe = (id: string): boolean => this.#subscriptions.delete(id)

  /** Waits for all handlers, then throws the first error among them. */
  async emit(event: QuickCommandEvent): Promise<void> {
    const { command, context } = event
    const concerned = [...this.#subscriptions.values()].filter(({ action, splitId }) =>
      (action === '*' || action === command.action) && (!splitId || splitId === context.chatSplitId),
    )
    const outcomes = await Promise.allSettled(concerned.map(async ({ handler }) => handler(event)))
    const failed = outcomes.find(outcome => outcome.status === 'rejected')
    if (failed)
      throw failed.reason
  }
}

export const quickCommandBus = new QuickCommandBus()

/** Lets a split carry out commands as long as its screen is there. */
export function answerQuickCommands(splitId: string, handlers: Partial<Record<QuickCommandAction, () => unknown>>): void {
  const subscriptions = Object.entries(handlers).map(([action, handler]) => quickCommandBus.subscribe(action as QuickCommandAction, handler, splitId))
  onScopeDispose(() => subscriptions.forEach(quickCommandBus.unsubscribe))
}
