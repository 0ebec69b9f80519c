/*
 * Gathers the languages a user can choose and handles switching, downloading, importing and
 * clearing them. The list merges the base language, built-in ones, those in the cache, the stored
 * choice and imported files. Imports live in module state, shared by all callers of
 * useLanguages(), while the list of downloaded codes and the busy flag belong to each call.
 * Actions that may change the cache end by reading it again, which updates the options.
 */
import type { MessageTree } from '#ui/core/i18n/baseCatalogue.ts'
import { computed, ref, shallowRef } from 'vue'
import { i18n, t } from '#ui/core/i18n/i18n.ts'
import { clearLocaleCache, listCachedLocales } from '#ui/core/i18n/localeCache.ts'
import { BASE_LOCALE, DEVELOPER_LOCALE, isBaseLocale, localeFileName } from '#ui/core/i18n/localeCodes.ts'
import { builtInLocales, findBundledLocaleFile, parseLocaleFile } from '#ui/core/i18n/localeFiles.ts'
import { loadBaseLocaleMessages, loadLocaleMessages } from '#ui/core/i18n/localeMessages.ts'
import { useLocalePacks } from '#ui/core/i18n/useLocalePacks.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { downloadBlobAsFile } from '#ui/core/system/downloads.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { emptyTemplate, filledTexts, isTranslation } from './localeTemplate.ts'

interface ImportedLocale { label: string, messages: MessageTree }

/** Languages from files of the user; they last until the page is loaded anew. */
const imported = shallowRef<Record<string, ImportedLocale>>({})

const languageOf = (code: string) => code.split('-', 1)[0]!

/** In the language itself. The country is named only if there are several versions. */
function nameOf(code: string, codes: readonly string[]): string {
  // The code itself must be among the codes, as it is counted too. With only "pt-BR" in the list
  // the name is that of "pt"; with "pt-PT" beside it, both keep their country.
  const isAlone = codes.filter(other => languageOf(other) === languageOf(code)).length === 1
  // A language without a known name comes back as its code. A malformed code makes
  // Intl.DisplayNames throw a RangeError, which would break the whole list.
  const name = new Intl.DisplayNames([code], { type: 'language', fallback: 'code' }).of(isAlone ? languageOf(code) : code) ?? code
  // Many languages write their name small; in the list it begins with a capital.
  return name.replace(/^\p{Ll}/u, letter => letter.toLocaleUpperCase(code))
}

/** The languages that can be chosen, and the files that they come from. */
export function useLanguages() {
  const settings = useSettingsStore()
  const toast = useAppToast()
  const { state, switchToLocale, showLoadedLocale } = useLocalePacks()
  const downloaded = ref<string[]>([])
  const isClearing = ref(false)

  async function loadDownloaded(): Promise<void> {
    const codes = await Result.from(listCachedLocales)
    // A cache that cannot be read counts as empty, so the other languages can still be chosen.
    downloaded.value = codes.isOk ? codes.value : []
  }

  const options = computed(() => {
    // The stored language is added by itself, so it stays in the list even when its files are not
    // in the cache. Imported codes are taken out because they get an entry of their own below;
    // otherwise one value would appear twice.
    const codes = [
      ...new Set(
        [BASE_LOCALE, ...builtInLocales(), ...downloaded.value, settings.locale].filter(code => code !== DEVELOPER_LOCALE && !(code in imported.value)),
      ),
    ]
    return [
      ...codes.map(value => ({ value, label: nameOf(value, codes) })),
      ...Object.entries(imported.value).map(([value, { label }]) => ({ value, label: t('noted', { text: label, note: t('settings.language.imported') }) })),
      { value: DEVELOPER_LOCALE, label: t('settings.language.developerMode.label'), description: t('settings.language.developerMode.description') },
    ]
  })

  async function choose(code: string): Promise<void> {
    // The next start does not know an imported language, so it is not stored.
    if (code in imported.value)
      return showLoadedLocale(code)
    // The choice is stored only after the switch has worked, so a failed one does not return at
    // the next start.
    if (await switchToLocale(code))
      await settings.setSetting(SETTINGS_KEYS.LOCALE, code)
    await loadDownloaded()
  }

  // Looks for the file in a fixed order: the blank template for the developer language, then a
  // bundled file with its raw text, then messages written out as JSON. An imported language skips
  // the bundled file of the same code, so the user gets back their own.
  async function readLocaleFile(code: string): Promise<{ fileName: string, text: string }> {
    if (code === DEVELOPER_LOCALE)
      return { fileName: 'locale-template.json', text: JSON.stringify(emptyTemplate(await loadBaseLocaleMessages()), null, 2) }
    const bundled = imported.value[code] ? null : await findBundledLocaleFile({ code })
    if (bundled)
      return { fileName: bundled.fileName, text: bundled.raw }
    const messages = imported.value[code]?.messages ?? (await loadLocaleMessages(code)).messages
    return { fileName: localeFileName(code), text: JSON.stringify(messages, null, 2) }
  }

  async function download(code: string): Promise<void> {
    try {
      const { fileName, text } = await readLocaleFile(code)
      // Thrown so that an empty file takes the same way as any other failure: logged and told in
      // the catch below.
      if (!text)
        throw new Error('The language file is empty')
      downloadBlobAsFile(new Blob([text], { type: 'application/json' }), fileName)
    }
    catch (error) {
      logError('Failed to download locale', code, error)
      tellError(t('settings.language.templateDownloadError'), 4000)
    }
  }

  // Nothing changes until the file has been parsed and recognised as a translation. A failure
  // before that ends in the catch and leaves the languages as they were.
  async function importFile(file: File): Promise<void> {
    try {
      const { code: fileCode, label, messages } = parseLocaleFile(JSON.parse(await file.text()), file.name)
      if (!isTranslation(messages, await loadBaseLocaleMessages()))
        throw new Error('The file holds no translation')
      const texts = filledTexts(messages)
      // The program's own texts stay as they are: what the file lacks comes from them.
      const code = isBaseLocale(fileCode) ? `${fileCode}-x-imported` : fileCode
      // Keeps the messages with their blanks, so that a later download still shows the translator
      // what is open; only the filled texts are displayed. The object is replaced because a
      // shallowRef does not notice a key set inside it.
      imported.value = { ...imported.value, [code]: { label, messages } }
      showLoadedLocale(code, texts)
      toast.add({
        severity: 'success',
        summary: t('settings.language.importSuccessSummary'),
        detail: t('settings.language.importSuccessDetail', { code: fileCode }),
        life: 3000,
      })
    }
    catch (error) {
      logError('Failed to import locale file', error)
      tellError(t('settings.language.importError'), 4000)
    }
  }

  async function clearDownloaded(): Promise<void> {
    if (isClearing.value)
      return
    isClearing.value = true
    // The flag is reset on success and failure alike, before the result is looked at, so the early
    // return below cannot leave clearing blocked.
    const cleared = await Result.from(clearLocaleCache).finally(() => isClearing.value = false)
    if (cleared.isErr)
      return tellError(cleared.error.message, 4000)
    await loadDownloaded()
    toast.add(
      cleared.value > 0
        ? {
            severity: 'success',
            summary: t('settings.language.cacheClearedSummary'),
            detail: t('settings.language.cacheClearedDetail', {}, cleared.value),
            life: 3000,
          }
        : { severity: 'info', summary: t('settings.language.cacheEmptySummary'), life: 3000 },
    )
  }

  // Not awaited: the options start without the cached languages and gain them when the read is
  // done.
  void loadDownloaded()
  return { state, options, current: computed(() => i18n.global.locale.value as string), isClearing, choose, download, importFile, clearDownloaded }
}
