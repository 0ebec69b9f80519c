import { useAppToast } from '#ui/core/notices/toast.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'

/** Something that a reply has to do without. */
export interface Trouble {
  id: string
  name: string
  reason: string
  /** Told with every prompt, since the user has to do something about it. */
  isToldAgain?: boolean
}

const told = new Map<string, string>()

/** Says what failed of all that was tried. The same trouble is not told with every prompt. */
export function tellTroubles(triedIds: readonly string[], troubles: readonly Trouble[], summaryOf: (count: number) => string): void {
  for (const id of triedIds) {
    if (!troubles.some(trouble => trouble.id === id))
      told.delete(id)
  }
  const fresh = troubles.filter(({ id, reason, isToldAgain }) => isToldAgain || told.get(id) !== reason)
  if (fresh.length === 0)
    return
  fresh.forEach(({ id, reason }) => told.set(id, reason))
  const reason = fresh.map(({ name, reason }) => `${name}: ${reason}`).join(' · ')
  useAppToast().add({ severity: 'warn', summary: summaryOf(fresh.length), detail: reason, life: 8000 })
  void useNotificationLogger().exposeWarn({ message: summaryOf(fresh.length), metadata: { reason } })
}
