/*
 * Tests the toast service with a plain ref in place of the kit's list. The service keeps its state
 * in the module, so each test is given the kit's part anew before it adds anything.
 */
import type { Toast } from '@nuxt/ui/composables'
import type { VNode } from 'vue'
import { beforeEach, expect, it } from 'vitest'
import { shallowRef } from 'vue'
import { spokenNews } from './spokenNews.ts'
import { provideToasts, useAppToast } from './toast.ts'

const toasts = shallowRef<Toast[]>([])

// Until this is called, adding a toast does nothing at all.
beforeEach(() => provideToasts({
  toasts,
  clear: () => { toasts.value = [] },
  remove: id => toasts.value = toasts.value.filter(toast => toast.id !== id),
}))

it('shows only the last of two messages, whatever their groups, and removes it by its group', () => {
  const toast = useAppToast()
  toast.add({ severity: 'info', summary: 'Downloading', group: 'engineSetup' })
  toast.add({ severity: 'error', summary: 'No space left', group: 'backupReminder', life: 5000 })
  expect(toasts.value.map(({ title }) => title)).toEqual(['No space left'])
  expect(spokenNews.value).toBe('No space left')

  // The toast of this group was already replaced, so nothing matches and the later one stays.
  toast.removeGroup('engineSetup')
  expect(toasts.value).toHaveLength(1)
  toast.removeGroup('backupReminder')
  expect(toasts.value).toHaveLength(0)
})

it('shows how far something is, and says so as a plain text', () => {
  const toast = useAppToast()
  const message = { severity: 'info', summary: 'Setting up', detail: 'Preparing', percent: 0 } as const
  toast.add(message)
  // A percent of 0 still gets a bar, yet what is spoken is the bare text.
  expect(spokenNews.value).toBe('Setting up Preparing')
  // The toast is found by the identity of the message, so the very object that was added must be
  // passed; an equal copy would change nothing.
  toast.update(message, { detail: '42%', percent: 42 })
  const [{ description }] = toasts.value as [Toast]
  // By its length the message is placed.
  expect(`${description as string}`).toBe('42%')
  // The description is a function that draws the text and the bar when called, and gives the text
  // alone when turned into a string.
  expect(JSON.stringify((description as () => VNode)().children)).toContain('"width":"42%"')
})
