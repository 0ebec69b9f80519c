// @vitest-environment happy-dom
import type { ModelHubDownloadProgress } from '#shared/engines/modelDownload.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { MODEL_HUB_IPC_CHANNELS as HUB } from '#shared/channels/modelHub.ts'
import { useInstallJobsStore } from '../jobs/installJobsStore.ts'
import { useHubDownloadsStore } from './hubDownloadsStore.ts'

/**
 * Shared by the pages of a test. `beforeEach` sets its providers anew, and the store reads them at
 * each search.
 */
const registry = vi.hoisted(() => ({ loadLanguageModels: vi.fn(), availableLanguageModelInferenceProviders: [] as object[] }))
vi.mock('#ui/models/registry/languageModelsRegistryStore.ts', () => ({ useLanguageModelsRegistryStore: () => registry }))

/** Stands for the desktop process. */
const desktop = {
  running: [] as ModelHubDownloadProgress[],
  requests: [] as unknown[],
  answer: Promise.withResolvers<{ status: number, message?: string }>(),
  listeners: new Map<string, (event: unknown, payload: unknown) => void>(),
  // The defaults describe the local download of `tiny:1b`. Their `jobId` must equal what `jobIdOf`
  // makes of it, or the record would open a second job.
  tell: (progress: Partial<ModelHubDownloadProgress>) => desktop.listeners.get(HUB.ON_DOWNLOAD_PROGRESS)!({}, { jobId: 'localai:tiny:1b', modelId: 'tiny:1b', engine: 'localai', installTarget: 'local', ...progress }),
}

/**
 * Acts as a reload: the stores start empty, while `localStorage` and the desktop process keep what
 * they had. The new page's listener replaces the earlier one, so `tell` reaches the latest page.
 */
function openPage() {
  setActivePinia(createPinia())
  const downloads = useHubDownloadsStore()
  downloads.listen(async () => {})
  return { downloads, jobs: useInstallJobsStore() }
}

beforeEach(() => {
  // The answer stays open until a test settles it, so a download can be watched while its request
  // is pending.
  Object.assign(desktop, { running: [], requests: [], answer: Promise.withResolvers() })
  // The local Ollama has one model, which the last test needs for a download that finished while
  // no page was watching.
  registry.availableLanguageModelInferenceProviders = [{ metadata: { providerId: 'vornLocal' }, models: [{ id: 'there:latest' }] }]
  // A new map for each test, so remembered downloads do not leak into the next one.
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', { getItem: (key: string) => kept.get(key) ?? null, setItem: (key: string, value: string) => kept.set(key, value), removeItem: (key: string) => kept.delete(key) })
  vi.stubGlobal('desktopApi', {
    get: async () => desktop.running,
    sendAndReceive: (_: string, request: unknown) => {
      desktop.requests.push(request)
      return desktop.answer.promise
    },
    on: (channel: string, listener: () => void) => desktop.listeners.set(channel, listener),
  })
})
afterEach(() => vi.unstubAllGlobals())

const tiny = { reference: 'tiny:1b', label: 'Tiny' }

it.each([
  ['has come', { phase: 'done' }, { isOk: true, value: true }, 'done'],
  ['is called off', { phase: 'cancelled' }, { isOk: true, value: false }, undefined],
  ['fails', { phase: 'error', errorMessage: 'The disk is full' }, { error: { message: 'The disk is full' } }, 'error'],
] as const)('a model that %s says so by its last record, whatever becomes of the answer', async (_, last, outcome, phase) => {
  const { downloads, jobs } = openPage()
  const ended = downloads.download(tiny)
  // Waits, because the download works out its target before it sends the request. Without a
  // `providerId` it asks for the engine to be set up as well.
  await vi.waitFor(() => expect(desktop.requests).toMatchObject([{ modelUrl: 'tiny:1b', source: 'ollama', setUpEngine: true }]))
  // The same model again is refused while its job is running, and must not disturb the first
  // caller.
  expect(await downloads.download(tiny)).toMatchObject({ isErr: true })
  desktop.tell({ phase: 'downloading', overallPercent: 40 })
  expect(jobs.jobs).toMatchObject([{ displayName: 'Tiny', phase: 'downloading', overallPercent: 40 }])
  // A lost answer must not end the download, which goes on in the desktop process. The record that
  // follows decides.
  desktop.answer.reject(new Error('The connection was lost'))
  desktop.tell(last)
  expect(await ended).toMatchObject(outcome)
  // A cancelled job is removed from the list, hence the undefined phase in that case.
  expect(jobs.jobs[0]?.phase).toBe(phase)
})

it('a download that the desktop process refuses has failed', async () => {
  const { downloads, jobs } = openPage()
  // No record follows a refusal, so the download has to end itself by the status. Here 409 is
  // neither 200 nor 503.
  desktop.answer.resolve({ status: 409, message: 'Busy' })
  expect(await downloads.download(tiny)).toMatchObject({ error: { message: 'Busy' } })
  expect(jobs.jobs).toMatchObject([{ phase: 'error', errorMessage: 'Busy' }])
})

it('a new page shows what goes on, and what has broken off meanwhile', async () => {
  const { downloads: earlier } = openPage()
  // None of these ends, so the earlier page leaves three remembered requests behind: one still
  // running, one installed meanwhile and one broken off.
  for (const reference of ['tiny:1b', 'there', 'broken:1b'])
    void earlier.download({ reference, label: reference })
  desktop.running = [{ jobId: 'localai:tiny:1b', modelId: 'tiny:1b', displayName: 'Tiny', engine: 'localai', installTarget: 'local', phase: 'downloading', overallPercent: 70 }]
  const { downloads, jobs } = openPage()
  // The new page learns of the running download by asking for the list when it starts to listen,
  // without a progress event.
  await vi.waitFor(() => expect(jobs.jobs).toMatchObject([{ displayName: 'Tiny', overallPercent: 70 }]))
  await vi.waitFor(() => expect(localStorage.getItem('ollama.begunInstalls')).toContain('broken'))
  downloads.showInterrupted()
  // `there` is missing because the server lists it as `there:latest`, so its request is forgotten.
  // `tiny:1b` keeps its running job, and `broken:1b` is neither running nor installed, so it is
  // shown as failed.
  expect(jobs.jobs.map(({ modelId, phase }) => [modelId, phase])).toEqual([['tiny:1b', 'downloading'], ['broken:1b', 'error']])
  expect(jobs.can('localai:broken:1b', 'retry')).toBe(true)

  // Part of the broken model lies on the disk, so its download is shown until the user closes it.
  desktop.running = []
  const later = openPage()
  later.downloads.showInterrupted()
  // Survives a second reload, because a failed download is remembered again together with its
  // problem.
  expect(later.jobs.find('localai:broken:1b')).toMatchObject({ phase: 'error' })
  desktop.answer.resolve({ status: 200 })
  // The request is forgotten after the desktop process has confirmed the cancellation, so the
  // answer is settled first and the check below waits.
  later.jobs.close('localai:broken:1b')
  await vi.waitFor(() => expect(localStorage.getItem('ollama.begunInstalls')).not.toContain('broken'))
})
