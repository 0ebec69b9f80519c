/*
 * Tests the updater against a stubbed desktop bridge. The stub keeps the listeners that the
 * updater registers, and `happen` calls them as if the desktop had sent an event. Each test
 * imports the updater afresh, since its state lives in the module, then compares the phase, the
 * error, the toasts and the number of messages sent.
 */
import type { Events } from '#shared/channels/channels.ts'
import type { useAppToast } from '#ui/core/notices/toast.ts'
import { beforeEach, expect, it, vi } from 'vitest'

// Vitest lifts these mocks above the imports, so their factories can't use constants declared in
// this file.
vi.mock('#ui/data/settings/settingsStore.ts', () => ({ useSettingsStore: () => ({ isAutoUpdatesEnabled: true, updateTrack: null }) }))
vi.mock('#ui/data/notifications/notificationLogger.ts', () => ({ useNotificationLogger: () => ({ exposeError: async () => {} }) }))

type Happening = [name: string, payload?: unknown]

/**
 * One listener for each channel: when a freshly imported updater registers, it replaces the one
 * from the test before, so events reach the new one.
 */
const listeners = new Map<string, (event: unknown, payload: unknown) => void>()
const send = vi.fn()
vi.stubGlobal('desktopApi', { offersUpdates: true, send, on: (channel: string, listener: (event: unknown, payload: unknown) => void) => listeners.set(channel, listener) })

const release: Events['appUpdater:onUpdateAvailable'] = { version: '3.1.0', releaseDate: '' }
const error = { message: 'The disk is full', metadata: {} }
/**
 * `['Error', error]` calls the listener of `appUpdater:onError`. A channel without a listener
 * throws and fails the test.
 */
const happen = ([name, payload]: Happening) => listeners.get(`appUpdater:on${name}`)!(undefined, payload)

let updater: typeof import('./appUpdater.ts')
let told: string[]
beforeEach(async () => {
  vi.resetModules()
  updater = await import('./appUpdater.ts')
  // Imported after the reset as well, so that the spy sits on the same toast module that the new
  // updater uses. An instance loaded earlier would record nothing.
  const { useAppToast: toast } = await import('#ui/core/notices/toast.ts') as { useAppToast: typeof useAppToast }
  told = []
  vi.spyOn(toast(), 'add').mockImplementation(({ summary }) => void told.push(summary))
  // The stub outlives the single test, so its calls are cleared to let each test count from zero.
  send.mockClear()
})

it.each<{ what: string, isAsked?: boolean, events: Happening[], phase: string, error?: string, tells: string[] }>([
  { what: 'a silent check that finds nothing', events: [['UpdateNotAvailable']], phase: 'none', tells: [] },
  { what: 'a silent check that fails', events: [['Error', error]], phase: 'none', tells: [] },
  { what: 'the second silent check in a row that fails', events: [['Error', error], ['Error', error]], phase: 'none', error: 'The disk is full', tells: [] },
  { what: 'silent checks that fail now and then', events: [['Error', error], ['UpdateNotAvailable'], ['Error', error]], phase: 'none', tells: [] },
  { what: 'a server that answers again', events: [['Error', error], ['Error', error], ['UpdateNotAvailable']], phase: 'none', tells: [] },
  { what: 'a download that fails', events: [['UpdateAvailable', release], ['Error', error]], phase: 'none', error: 'The disk is full', tells: [] },
  { what: 'a check without network that the user asked for', isAsked: true, events: [['CheckSkipped', { reason: 'offline' }]], phase: 'none', tells: ['Checking for updates...', 'Unable to check for updates. Please try again.'] },
  { what: 'an update that the user asked for', isAsked: true, events: [['UpdateAvailable', release], ['DownloadProgress', { percent: 49.6 }], ['UpdateDownloaded', release]], phase: 'downloaded', tells: ['Checking for updates...', 'A new update is available.', 'Update downloaded.'] },
])('shows and tells $what', ({ isAsked, events, phase, error: message, tells }) => {
  updater.checkForUpdatesSilently()
  // The user's check joins the silent one that runs, and the user is told how it ends.
  if (isAsked)
    updater.checkForUpdates()
  events.forEach(happen)
  // Holds for the rows with `isAsked`, too: two checks were called for, but one message goes out.
  expect(send).toHaveBeenCalledOnce()
  // Rows without an `error` expect undefined here, so a lone silent failure must leave no message.
  expect([updater.updateState.phase.value, updater.updateState.errorMessage.value]).toEqual([phase, message])
  expect(told).toEqual(tells)
})

it('looks again after a failure, but not while an update is there', () => {
  updater.checkForUpdatesSilently()
  happen(['UpdateAvailable', release])
  updater.checkForUpdatesSilently()
  updater.checkForUpdates()
  // The silent check in between adds no toast; just the user's own check is answered.
  expect(told).toEqual(['Update is already downloading.'])
  happen(['Error', error])
  updater.checkForUpdates()
  // The first silent check and the one after the failure make two; both calls during the download
  // sent nothing.
  expect(send).toHaveBeenCalledTimes(2)
  // The new check has cleared the message that the failed download left.
  expect(updater.updateState.errorMessage.value).toBeUndefined()
})
