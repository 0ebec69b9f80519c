/*
 * Checks how the desktop process's answers become pages, videos or errors. The global `desktopApi`
 * is replaced by two mocks, so each test sets what comes back through `sendAndReceive` and reads
 * off the calls what went out. Settings come from a mocked store, which matters only to
 * `readWebpage`.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { fetchWebContentInfo, fetchYouTubeLinkInfo } from './desktopReader.ts'
import { readWebpage } from './readWebpage.ts'

const findSetting = vi.fn<(key: string) => Promise<string | undefined>>()
// Vitest hoists this call above the imports. That works because `findSetting` is first touched
// when `useSettingsStore()` is called, not when the module loads.
vi.mock('#ui/data/settings/settingsStore.ts', () => ({ useSettingsStore: () => ({ findSetting }) }))

const sendAndReceive = vi.fn()
const send = vi.fn()
beforeEach(() => {
  vi.resetAllMocks()
  vi.stubGlobal('desktopApi', { sendAndReceive, send })
})

describe('reading through the desktop process', () => {
  it('says why a page could not be read', async () => {
    sendAndReceive.mockResolvedValue({ code: 500, status: 500, error: 'It takes too long', data: {} })
    expect((await fetchWebContentInfo({ url: 'https://a.invalid' }))).toMatchObject({ error: new Error('Failed to fetch website content (It takes too long)') })
  })

  it('reads pages as the user has set it', async () => {
    sendAndReceive.mockResolvedValue({ code: 200, status: 200, data: { title: 'A page' } })
    const stored: Record<string, string> = { 'attachmentsStudio.website.contentFormat': 'html', 'attachmentsStudio.website.removeImages': '1' }
    findSetting.mockImplementation(async key => stored[key])
    expect(await readWebpage('https://a.invalid')).toEqual({ code: 200, status: 200, data: { title: 'A page' } })
    // Options that are not set travel as undefined, which `toEqual` ignores, so only
    // `removeImages` shows, still as the stored string '1'.
    expect(sendAndReceive.mock.calls[0]![1]).toEqual({ url: 'https://a.invalid', contentFormat: 'html', defuddleOptions: { removeImages: '1' }, requestId: expect.any(String) })
  })

  it('leaves out the videos that nobody knows', async () => {
    // The unknown video comes first in the links, so the result also proves that its gap is
    // filtered out.
    sendAndReceive.mockImplementation(async (_, { vid }) => vid === 'aaaaaaaaaaa' ? { status: 200, id: vid } : { status: 502, message: 'gone' })
    const links = ['bbbbbbbbbbb', 'aaaaaaaaaaa'].map(id => `https://youtu.be/${id}`)
    expect((await fetchYouTubeLinkInfo(links)).unwrap()).toEqual([{ status: 200, id: 'aaaaaaaaaaa' }])
  })

  it('ends at once when it is stopped, there as here', async () => {
    // This promise never settles, so nothing but the abort can end the two reads.
    sendAndReceive.mockReturnValue(new Promise(() => {}))
    const controller = new AbortController()
    const pages = fetchWebContentInfo({ url: 'https://a.invalid' }, controller.signal)
    const videos = fetchYouTubeLinkInfo(['https://youtu.be/aaaaaaaaaaa'], controller.signal)
    controller.abort()
    expect((await Promise.all([pages, videos])).map(({ isErr }) => isErr)).toEqual([true, true])
    // Each request must be stopped under the very id it was sent with, in the same order.
    expect(send.mock.calls).toEqual(sendAndReceive.mock.calls.map(([, { requestId }]) => ['tools:stopReading', requestId]))
  })
})
