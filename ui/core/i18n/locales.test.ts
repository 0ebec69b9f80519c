// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { i18n, t } from './i18n.ts'
import { languageOfSystem } from './languageOfSystem.ts'
import { DEVELOPER_LOCALE } from './localeCodes.ts'
import { parseLocaleFile } from './localeFiles.ts'
import { useLocalePacks } from './useLocalePacks.ts'

/**
 * Vitest moves `vi.mock` above the imports, so the map that its factory uses has to be hoisted
 * too.
 */
const cache = vi.hoisted(() => new Map<string, { messages: Record<string, string>, etag: string | null }>())
vi.mock('./localeCache.ts', () => ({
  readCachedLocale: async (code: string) => cache.get(code),
  writeCachedLocale: async ({ code, ...pack }: { code: string, messages: Record<string, string>, etag: string | null }) => void cache.set(code, pack),
  listCachedLocales: async () => [...cache.keys()],
}))

const server = vi.fn<typeof fetch>()
beforeEach(() => void vi.stubGlobal('fetch', server))
// Switching back also makes any download still under way an outdated choice. The set of loaded
// languages and the mark that a refresh has run live in the module and are not reset, so each test
// that downloads uses a language of its own, and only one test can refresh.
afterEach(async () => {
  await useLocalePacks().switchToLocale('en-US')
  server.mockReset()
  vi.restoreAllMocks()
  cache.clear()
})

// Languages match by their likely script: `zh-HK` is written in traditional characters like
// `zh-TW`. `nl` has no bundled match, so the next wish, `pt-PT`, decides.
it.each([
  [['de-AT', 'en-GB'], 'de-DE'],
  [['zh-HK'], 'zh-TW'],
  [['nl', 'pt-PT'], 'pt-BR'],
  [['en-GB', 'fr-FR'], 'en-US'],
  [['sv-SE'], 'en-US'],
])('begins for a system in %s in %s', (wanted, language) => expect(languageOfSystem(wanted)).toBe(language))

describe('languages', () => {
  const { switchToLocale, refreshCachedLocales, state } = useLocalePacks()

  it('downloads a language once, and takes texts that it lacks from the base', async () => {
    server.mockResolvedValue(Response.json({ save: 'Sichern' }, { headers: { etag: '"1"' } }))
    expect(await switchToLocale('nl-NL')).toBe(true)
    expect([t('save'), t('cancel')]).toEqual(['Sichern', 'Cancel'])
    await switchToLocale('en-US')
    // The texts are still in `i18n`, so this switch asks neither cache nor server.
    await switchToLocale('nl-NL')
    expect(server).toHaveBeenCalledTimes(1)

    // A response body can be read only once, so the refresh needs a new response.
    server.mockResolvedValue(Response.json({ save: 'Speichern' }))
    await refreshCachedLocales()
    expect(server.mock.lastCall![1]!.headers).toEqual({ 'If-None-Match': '"1"' })
    // No switch is needed: the refresh writes the cache and then reloads the language that shows.
    expect(t('save')).toBe('Speichern')
  })

  it('brings its own translations along', async () => {
    expect(await switchToLocale('de-DE')).toBe(true)
    expect(t('save')).toBe('Speichern')
    expect(server).not.toHaveBeenCalled()
  })

  it('takes the base text for one that is broken', async () => {
    // The translation library throws in the built program, and only warns elsewhere.
    vi.spyOn(i18n.global as { rt: (text: unknown) => string }, 'rt').mockImplementation((text) => {
      // Stands in for the library's failure, so that `showableMessages` drops every text with a
      // brace.
      if (String(text).includes('{'))
        throw new SyntaxError('Unterminated closing brace')
      return ''
    })
    // The broken text inside `kit` checks that nested sections are filtered too.
    server.mockResolvedValue(Response.json({ save: 'Gem {', cancel: 'Annuller', kit: { moreActions: '@:{nope' } }))
    expect(await switchToLocale('da-DK')).toBe(true)
    expect([t('save'), t('cancel'), t('kit.moreActions')]).toEqual(['Save', 'Annuller', 'More actions'])
  })

  it('stays with the old language when the new one cannot be had', async () => {
    // A status that is not ok makes the fetch throw; the switch catches that, shows a notice and
    // answers false.
    server.mockResolvedValue(new Response('', { status: 500 }))
    expect(await switchToLocale('sv-SE')).toBe(false)
    expect(i18n.global.locale.value).toBe('en-US')
    expect(state.isLoading).toBe(false)
  })

  it('shows the language that was chosen last, though another one arrives after it', async () => {
    const answer = Promise.withResolvers<Response>()
    server.mockReturnValue(answer.promise)
    const earlier = switchToLocale('fi-FI')
    // The loading state is set before the first await, so it can be read without waiting for the
    // switch.
    expect(state.isLoading).toBe(true)
    expect(await switchToLocale('en-US')).toBe(true)
    expect(state.isLoading).toBe(false)
    answer.resolve(Response.json({ save: 'Tallenna' }))
    // The late texts are stored, but the switch no longer holds the newest number and so does not
    // activate them.
    expect(await earlier).toBe(false)
    expect(t('save')).toBe('Save')
  })

  it('shows keys to developers', async () => {
    // This locale has no texts and turns the fallback off, so each lookup ends at the key itself.
    await switchToLocale(DEVELOPER_LOCALE)
    expect([t('kit.dialog.resize'), t('no.such.text')]).toEqual(['kit.dialog.resize', 'no.such.text'])
  })

  it('shows no key while a text is on its way that no loaded file names', async () => {
    const key = ['calculator', 'pages'].join('.')
    // The first lookup starts loading the whole catalogue and gives an empty text meanwhile.
    expect(t(key)).toBe('')
    await vi.waitFor(() => expect(t(key)).toBe('Page'))
    // This has to follow the wait: until the catalogue is whole, an unknown dotted key also gives
    // an empty text.
    expect(t('no.such.text')).toBe('no.such.text')
  })

  it('reads the code and name of a chosen file', () => {
    expect(parseLocaleFile({ __localeCode: 'pt_br', __meta: { name: 'Português' }, save: 'x' }, 'any.json')).toEqual({ code: 'pt-BR', label: 'Português', messages: { save: 'x' } })
    expect(parseLocaleFile({}, 'en-US.json')).toMatchObject({ code: 'en-US', label: 'en-US' })
    expect(() => parseLocaleFile([], 'en-US.json')).toThrow('Invalid locale file payload')
    // `?` is no valid locale code, so it normalizes to an empty string and is refused.
    expect(() => parseLocaleFile({}, '?.json')).toThrow('Unable to determine locale code')
  })
})
