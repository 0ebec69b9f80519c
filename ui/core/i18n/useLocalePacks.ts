import type { MessageTree } from './baseCatalogue.ts'
import { createGlobalState, useLocalStorage } from '@vueuse/core'
import { reactive, readonly } from 'vue'
import { logError, logNotice, logWarn } from '../log/log.ts'
import { useAppToast } from '../notices/toast.ts'
import { i18n, t } from './i18n.ts'
import { currentLanguage } from './languageFormats.ts'
import { languageOfSystem } from './languageOfSystem.ts'
import { listCachedLocales } from './localeCache.ts'
import { DEVELOPER_LOCALE, FALLBACK_LOCALE, isBaseLocale } from './localeCodes.ts'
import { findLocaleAtHand, loadLocaleMessages, refreshCachedLocale } from './localeMessages.ts'
import { showableMessages } from './showableMessages.ts'

const state = reactive({ isLoading: false, currentlyLoading: null as string | null, isRefreshing: false })
const loadedLocales = new Set<string>()
let hasRefreshed = false
/** The newest choice wins, whatever arrives last. */
let lastSwitch = 0

/** Ends the wait for a language that is still loading, since the user has chosen another one. */
function beginSwitch(): number {
  state.isLoading = false
  state.currentlyLoading = null
  return ++lastSwitch
}

/** What a new workspace begins with: the language that shows, and at the very first start that of the system. */
export const languageToBeginWith = (): string => lastSwitch > 0 ? currentLanguage() : languageOfSystem()

const useLastShown = createGlobalState(() => useLocalStorage('language.lastShown', ''))
/** The language of notices that show before the settings are read, or when they cannot be. */
export const languageForNotices = (): string => useLastShown().value || languageToBeginWith()

const setMessages = (code: string, messages: MessageTree) => i18n.global.setLocaleMessage(code, showableMessages(messages))

function activate(code: string): void {
  i18n.global.fallbackLocale.value = code === DEVELOPER_LOCALE ? false : FALLBACK_LOCALE
  i18n.global.locale.value = code as never
  document.documentElement.lang = code
  useLastShown().value = code
}

/** True when the language shows now. */
async function switchToLocale(code: string): Promise<boolean> {
  const current = beginSwitch()
  if (i18n.global.locale.value === code && (isBaseLocale(code) || loadedLocales.has(code)))
    return true
  if (isBaseLocale(code)) {
    activate(code)
    return true
  }

  state.isLoading = true
  state.currentlyLoading = code
  try {
    const { messages, source } = await loadLocaleMessages(code)
    setMessages(code, messages)
    loadedLocales.add(code)
    logNotice(`Loaded locale ${code} from ${source}`)
    if (current === lastSwitch)
      activate(code)
    return current === lastSwitch
  }
  catch (error) {
    logError('Failed to load locale', code, error)
    useAppToast().add({
      severity: 'error',
      summary: t('settings.language.notLoaded.summary'),
      detail: t('settings.language.notLoaded.detail'),
      life: 5000,
    })
    return false
  }
  finally {
    if (current === lastSwitch) {
      state.isLoading = false
      state.currentlyLoading = null
    }
  }
}

/** Shows a language that is loaded already, or whose texts are given. */
function showLoadedLocale(code: string, messages?: MessageTree): void {
  beginSwitch()
  if (messages)
    setMessages(code, messages)
  loadedLocales.add(code)
  activate(code)
}

/** Shows the language before the first screen is drawn, unless only the server has its texts. */
async function showLocaleAtHand(code: string): Promise<void> {
  if (isBaseLocale(code))
    return showLoadedLocale(code)
  const atHand = await findLocaleAtHand(code)
  if (atHand)
    showLoadedLocale(code, atHand.messages)
}

/** Asks the server once in a run whether the downloaded translations are still the newest. */
async function refreshCachedLocales(): Promise<void> {
  if (state.isRefreshing || hasRefreshed)
    return
  state.isRefreshing = true
  hasRefreshed = true
  try {
    const codes = await listCachedLocales()
    if (codes.length === 0)
      return
    logNotice(`Checking ${codes.length} cached locale(s) for updates...`)
    const current: string = i18n.global.locale.value
    const outcomes = await Promise.all(codes.map(async code => ({ code, isUpdated: await refreshCachedLocale(code) })))
    const updated = outcomes.filter(({ isUpdated }) => isUpdated)
    if (updated.length > 0)
      logNotice(`Updated ${updated.length} locale(s)`)
    if (updated.some(({ code }) => code === current)) {
      setMessages(current, (await loadLocaleMessages(current)).messages)
      logNotice(`Reloaded current locale ${current} with updates`)
    }
  }
  catch (error) {
    logWarn('Background locale refresh failed:', error)
  }
  finally {
    state.isRefreshing = false
  }
}

/** The languages of the program: which one shows, and what is being loaded. */
export function useLocalePacks() {
  return {
    state: readonly(state),
    showLoadedLocale,
    showLocaleAtHand,
    switchToLocale,
    refreshCachedLocales,
  }
}
