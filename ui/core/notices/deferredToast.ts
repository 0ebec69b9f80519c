import type { ToastMessage } from './toast.ts'
import { loadAllTexts, t } from '../i18n/i18n.ts'
import { tryParseJson } from '../json.ts'
import { useAppToast } from './toast.ts'

interface DeferredToast extends ToastMessage {
  /** Summary and detail are catalogue keys, read in the language of the next load. */
  localize?: boolean
}

const STORAGE_KEY = '__loadToast__'
const ADDED_EVENT = 'vorn:deferred-toast-added'
const SETTLING = 1000

let pending: ReturnType<typeof setTimeout> | undefined

/** Keeps a message over a reload of the screens, which would wipe it away. */
export function deferToast(toast: DeferredToast): void {
  sessionStorage.setItem(STORAGE_KEY, JSON.stringify(toast))
  window.dispatchEvent(new Event(ADDED_EVENT))
}

async function show(): Promise<void> {
  pending = undefined
  const toast = tryParseJson(sessionStorage.getItem(STORAGE_KEY)) as DeferredToast | null
  sessionStorage.removeItem(STORAGE_KEY)
  if (!toast)
    return
  const { localize, ...message } = toast
  if (localize)
    await loadAllTexts()
  useAppToast().add(localize
    ? { ...message, summary: t(message.summary), detail: message.detail && t(message.detail), life: message.life ?? 5000 }
    : message)
}

function loadDeferredToastIfAny(): void {
  if (!pending && sessionStorage.getItem(STORAGE_KEY) !== null)
    pending = setTimeout(show, SETTLING)
}

/** Shows the message of the previous load, and any that comes without a reload. */
export function showDeferredToasts(): void {
  loadDeferredToastIfAny()
  window.addEventListener(ADDED_EVENT, loadDeferredToastIfAny)
}
