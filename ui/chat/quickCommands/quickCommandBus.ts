import type { QuickCommand, QuickCommandAction, QuickCommandContext } from './quickCommand.ts'

export interface QuickCommandEvent { command: QuickCommand, context: QuickCommandContext, timestamp: number }

interface Subscription { action: QuickCommandAction | '*', handler: (event: QuickCommandEvent) => unknown, splitId?: string }

/** Hands a command to the split in which it was run. */
export class QuickCommandBus {
  #subscriptions = new Map<string, Subscription>()
  #count = 0

  subscribe(action: Subscription['action'], handler: Subscription['handler'], splitId?: string): string {
    const id = `sub_${++this.#count}`
    this.#subscriptions.set(id, { action, handler, splitId })
    return id
  }

  unsubscribe = (id: string): boolean => this.#subscriptions.delete(id)

  async emit(event: QuickCommandEvent): Promise<void> {
    const { command, context } = event
    const concerned = [...this.#subscriptions.values()].filter(({ action, splitId }) => (action === '*' || action === command.action) && (!splitId || splitId === context.chatSplitId))
    await Promise.allSettled(concerned.map(({ handler }) => handler(event)))
  }
}

export const quickCommandBus = new QuickCommandBus()
