import type { Toast, useToast } from '@nuxt/ui/composables'
import { h } from 'vue'
import { generateId } from '../generateId.ts'
import { translateDesktopError } from '../i18n/desktopErrors.ts'
import { t } from '../i18n/i18n.ts'
import { formatSentences } from '../i18n/languageFormats.ts'
import { spokenNews } from './spokenNews.ts'

export interface ToastMessage {
  severity: 'success' | 'info' | 'warn' | 'error'
  summary: string
  detail?: string
  /** How far something is that goes on as long as the message stands. */
  percent?: number
  /** Milliseconds until it closes by itself; without it the toast stays until it is removed. */
  life?: number
  action?: { label: string, run: () => void }
  /** Toasts of one group can be removed together. */
  group?: string
}

type KitToasts = Pick<ReturnType<typeof useToast>, 'toasts' | 'remove' | 'clear'>

const looks = {
  success: { color: 'success', icon: 'tabler:circle-check' },
  info: { color: 'neutral', icon: 'tabler:info-circle' },
  warn: { color: 'warning', icon: 'tabler:alert-triangle' },
  error: { color: 'error', icon: 'tabler:circle-x' },
} as const

/** A text with a bar below it. The kit draws what the function returns; as a text it is the text alone. */
function withBar(text: string, percent: number) {
  const draw = () => h('span', { class: 'relative block' }, [
    text,
    h('span', { 'class': 'absolute inset-x-0 -bottom-0.5 h-0.5 overflow-hidden rounded-full bg-accented', 'aria-hidden': 'true' }, [
      h('span', { class: 'block h-full bg-primary transition-[width]', style: { width: `${percent}%` } }),
    ]),
  ])
  return Object.assign(draw, { toString: () => text })
}

let kitToasts: KitToasts | undefined
let shown: { id: string, message: ToastMessage } | undefined

/** Called once by the application's root component, where the kit's service is at hand. */
export function provideToasts(service: KitToasts): void {
  kitToasts = service
}

function removeAllGroups(): void {
  kitToasts?.clear()
  shown = undefined
}

function removeWhere(matches: (message: ToastMessage) => boolean): void {
  if (!shown || !matches(shown.message))
    return
  kitToasts?.remove(shown.id)
  shown = undefined
}

const service = {
  /**
   * Shows a toast in place of the one that stands: there is never more than one.
   * The kit's own `add` waits a tick, so that two messages of one moment would stay side by side.
   */
  add(message: ToastMessage): void {
    if (!kitToasts)
      return
    const id = generateId()
    const description = message.detail && translateDesktopError(message.detail)
    kitToasts.toasts.value = [{
      ...looks[message.severity],
      ...message.percent !== undefined && { icon: 'tabler:loader-2', ui: { icon: 'animate-spin' } },
      id,
      open: true,
      title: message.summary,
      description: description && message.percent !== undefined ? withBar(description, message.percent) : description,
      duration: message.life ?? 0,
      actions: message.action && [{ label: message.action.label, color: 'neutral', variant: 'outline', onClick: message.action.run }],
      type: message.severity === 'error' ? 'foreground' : 'background',
    } as Toast]
    shown = { id, message }
    // The kit hides its own announcement from screen readers.
    spokenNews.value = formatSentences([message.summary, description])
  },
  /** Changes how far a message says that something is, as long as it stands. */
  update(message: ToastMessage, { detail, percent }: { detail: string, percent: number }): void {
    if (kitToasts && shown?.message === message) {
      kitToasts.toasts.value = kitToasts.toasts.value.map(toast =>
        toast.id === shown?.id ? { ...toast, description: withBar(detail, percent) } as Toast : toast,
      )
    }
  },
  remove: (message: ToastMessage) => removeWhere(current => current === message),
  removeGroup: (group: string) => removeWhere(current => current.group === group),
  removeAllGroups,
  clear: removeAllGroups,
}

/** Short messages to the user. Usable anywhere; before the first screen stands they are lost. */
export const useAppToast = (): typeof service => service

/** Tells that something is done, in the words that all rooms use. */
export const tellDone = (detail: string, life = 3000): void => service.add({ severity: 'success', summary: t('done'), detail, life })

export const tellError = (detail: string, life = 5000): void => service.add({ severity: 'error', summary: t('error'), detail, life })
