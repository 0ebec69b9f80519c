import type { AttachmentType } from '#ui/data/schema/schema.ts'
import { onScopeDispose, shallowReactive } from 'vue'
import { generateId } from '#ui/core/generateId.ts'

/** A file, page or video on its way into the library. */
export interface ArrivingItem {
  readonly id: string
  name: string
  type: AttachmentType
  size?: number
  /** Shows the picture before it is stored. */
  pictureUrl?: string
  state: 'reading' | 'failed'
  /** From 0 to 1; undefined while nobody knows. */
  progress?: number
  error?: string
  /** Set once the item is in the library. */
  attachmentId?: string
  /** Tries a failed item again. */
  retry?: () => void
}

export function useArrivingItems() {
  const items = shallowReactive(new Map<string, ArrivingItem>())
  const controllers = new Map<string, AbortController>()
  /** The ids of all items as they were added, each behind that of its attachment. */
  const order: string[] = []

  const change = (id: string, values: Partial<ArrivingItem>) => {
    const item = items.get(id)
    if (item)
      items.set(id, { ...item, ...values })
  }

  /** Cancels what is on its way, or forgets what has failed. */
  function dismiss(id: string): void {
    controllers.get(id)?.abort()
    controllers.delete(id)
    items.delete(id)
  }

  function add(item: Omit<ArrivingItem, 'id' | 'state'>) {
    const id = generateId()
    const controller = new AbortController()
    controllers.set(id, controller)
    order.push(id)
    items.set(id, { ...item, id, state: 'reading' })
    return {
      signal: controller.signal,
      report: (progress: number) => change(id, { progress }),
      store(attachmentId: string) {
        order.splice(order.indexOf(id), 0, attachmentId)
        change(id, { attachmentId })
      },
      arrive: () => dismiss(id),
      fail(error: string, retry: () => void) {
        controllers.delete(id)
        change(id, { state: 'failed', error, retry, progress: undefined, pictureUrl: undefined })
      },
    }
  }

  onScopeDispose(() => items.forEach(({ pictureUrl }) => pictureUrl && URL.revokeObjectURL(pictureUrl)))
  return { items, order, add, dismiss }
}
