/*
 * Runs video generation against local test servers of four vendors and checks the functions that
 * sort pictures into frames and references. order() starts a server, points a provider at it and
 * returns the running outcome beside the arrays that the request's callbacks fill. A test then
 * awaits the outcome, or first interrupts it by the abort signal or by stopping the server, and
 * may resume from the noted job with fetchVideoOfJob. The tests share two things: the pauses in
 * videoTimes, and stop, which belongs to the server started last.
 */
import type { VendorId } from '#ui/models/discovery/vendorLooks.ts'
import type { VideoJob } from '../session/mediaState.ts'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { startGemini } from '#test/world/gemini.ts'
import { startOpenRouter } from '#test/world/openRouter.ts'
import { startVideoQueue } from '#test/world/videoQueue.ts'
import { startXai } from '#test/world/xai.ts'
import { PAGE_LEAVES } from '#ui/core/background/jobs.ts'
import { createVendorProvider } from '#ui/models/providers/vendorProviders.ts'
import { fetchVideoOfJob, generateVideos } from './generateVideos.ts'
import { nextRoles, planPictures, videoAbilities } from './videoAbilities.ts'
import { untilMade, videoTimes } from './videoJob.ts'

const picture = { id: 'a', dataUrl: 'data:image/png;base64,iVBORw0KGgo=' }
/**
 * Each path is appended to the address of the started server and becomes the vendor's
 * inferenceEndpoint.
 */
const services = {
  xai: { start: startXai, path: '/v1' },
  googleGenerative: { start: startGemini, path: '/v1beta' },
  openRouter: { start: startOpenRouter, path: '/api/v1' },
  fal: { start: startVideoQueue, path: '' },
}
/**
 * Only names that are both a key of services and a VendorId, so that one value can pick the server
 * and create the provider.
 */
type Vendor = keyof typeof services & VendorId

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Changed in place, since an imported binding cannot be assigned anew. It runs before each test
  // because one of them raises firstPause to 500.
  Object.assign(videoTimes, { firstPause: 10, longestPause: 10 })
  await openTestWorkspaceDb()
})
/**
 * Does nothing until order() has run, so that afterEach can call it in any case. It is not reset:
 * after a test without a server the previous function runs once more, so stopping twice must do no
 * harm.
 */
let stop = async () => {}
afterEach(() => stop())

interface Order { model: string, prompt?: string, count?: number, apiKey?: string, hasPicture?: boolean, frameImages?: string[], signal?: AbortSignal }

/**
 * The outcome is returned inside an object and not awaited. Returned by itself, the async function
 * would wait for it, and no test could step in while the video is being made.
 */
async function order(vendorId: Vendor, { model, prompt = 'Waves', count = 1, apiKey = 'key', hasPicture, frameImages, signal = new AbortController().signal }: Order) {
  const server = await services[vendorId].start()
  // Set before the provider is created, so that afterEach closes the server even when a later step
  // throws.
  stop = server.stop
  const vendor = await createVendorProvider(vendorId, { credentials: { apiKey }, extras: { inferenceEndpoint: server.address + services[vendorId].path } })
  const kept: File[] = []
  const noted: { job: VideoJob | undefined, requests: number }[] = []
  // Holds only the parts of a session and a provider that these tests need; the casts to never let
  // them stand for the full types.
  const request = {
    session: { frameRoles: {} } as never,
    model: { id: model, name: 'Film', providerId: 'record', providerSpecificId: `record::${model}`, metadata: { label: model, frameImages } },
    provider: { metadata: { providerId: vendorId, coreInferenceProvider: () => vendor } } as never,
    input: { imagePrompt: prompt, historyPrompt: prompt, pictures: hasPicture ? [picture] : [] },
    count,
    signal,
    async keep(files: readonly unknown[]) {
      kept.push(...files as File[])
      return undefined
    },
    keepLate() {},
    // Writes down how many requests the server had received at this moment, which later shows
    // whether the job was noted before any polling.
    async noteJob(job: VideoJob | undefined) {
      noted.push({ job, requests: server.requests.length })
    },
  }
  return { server, kept, noted, request, outcome: generateVideos(request) }
}

describe('videos', () => {
  it.each<[Vendor, string]>([
    ['xai', 'grok-imagine-video-1.5'],
    ['googleGenerative', 'gemini-omni-1.2-flash'],
    ['openRouter', 'v-ok'],
    ['fal', 'bytedance/seedance-2.0/fast/text-to-video'],
  ])('of %s arrive, each asked for once', async (vendorId, model) => {
    const { server, kept, outcome } = await order(vendorId, { model, count: 2 })
    expect(await outcome).toEqual({})
    expect(kept.map(({ type }) => type)).toEqual(['video/mp4', 'video/mp4'])
    // A POST orders a video, so a count of 2 must lead to exactly two; questions about progress
    // are not counted here.
    expect(server.requests.filter(({ method }) => method === 'POST')).toHaveLength(2)
    // The clips of xAI lie with somebody else.
    const elsewhere = 'files' in server ? (server as Awaited<ReturnType<typeof startXai>>).files.requests : []
    // The key belongs to the vendor alone and must not go along to the host of the files. Where
    // the server has no files, the list is empty.
    expect(elsewhere.filter(({ headers }) => headers.authorization)).toEqual([])
  })

  it.each<[Vendor, Order, string]>([
    ['xai', { model: 'grok-refusing' }, 'blocked due to a content policy'],
    ['xai', { model: 'grok-failing' }, 'The picture is too small'],
    ['googleGenerative', { model: 'gemini-omni', prompt: 'forbidden' }, 'I cannot film that.'],
    ['openRouter', { model: 'v-refusing' }, 'Content policy violation'],
    ['fal', { model: 'bytedance/seedance-2.0/text-to-video', prompt: 'forbidden' }, 'flagged by a content checker'],
    ['fal', { model: 'bytedance/seedance-2.0/image-to-video' }, 'Film requires a start frame image'],
    ['xai', { model: 'any', apiKey: '' }, 'Missing API key for Film.'],
  ])('of %s say why there is none: %o', async (vendorId, request, reason) => {
    const { server, outcome } = await order(vendorId, request)
    expect((await outcome).errorMessage).toContain(reason)
    // A refused order must not be sent again, so there is one POST at most; an order that lacks
    // its key or its picture need not be sent at all.
    expect(server.requests.filter(({ method }) => method === 'POST').length).toBeLessThan(2)
  })

  // The model and its frameImages decide which field takes the picture: v-ok with first_frame
  // sends it in frame_images, and v-ok without it in input_references.
  it.each<[Vendor, Order, object]>([
    ['xai', { model: 'grok-imagine-video' }, { image: { url: picture.dataUrl } }],
    ['openRouter', { model: 'v-ok', frameImages: ['first_frame'] }, { frame_images: [{ frame_type: 'first_frame' }] }],
    ['openRouter', { model: 'v-ok' }, { input_references: [{ image_url: { url: picture.dataUrl } }] }],
    ['fal', { model: 'bytedance/seedance-2.0/image-to-video' }, { image_url: picture.dataUrl }],
    ['fal', { model: 'bytedance/seedance-2.0/reference-to-video' }, { image_urls: [picture.dataUrl] }],
  ])('of %s begin with a picture: %o', async (vendorId, request, body) => {
    const { server, outcome } = await order(vendorId, { ...request, hasPicture: true })
    expect(await outcome).toEqual({})
    // The order itself must be the first request. toMatchObject compares only the fields named in
    // the table and lets the body hold others.
    expect(server.requests[0]!.body).toMatchObject(body)
  })

  it.each<[Vendor, string]>([
    ['xai', 'grok-imagine-video-1.5'],
    ['openRouter', 'v-ok'],
    ['fal', 'bytedance/seedance-2.0/text-to-video'],
  ])('of %s that are still being made when the page goes come to the next one', async (vendorId, model) => {
    // A long first pause leaves time to abort between the noting of the job and the first question
    // about it.
    videoTimes.firstPause = 500
    const leaving = new AbortController()
    const { server, kept, noted, request, outcome } = await order(vendorId, { model, signal: leaving.signal })
    await vi.waitFor(() => expect(noted).toHaveLength(1))
    // The reason matters: with PAGE_LEAVES the video goes on being made and can be fetched later,
    // while the plain abort in a test below cancels it.
    leaving.abort(PAGE_LEAVES)
    expect(await outcome).toEqual({ isAborted: true })
    // The order is noted before the first question whether the video is done, so that a crash cannot lose it.
    expect([noted[0]!.requests, kept.length]).toEqual([1, 0])

    videoTimes.firstPause = 10
    // Through JSON and back, so that the job is shown to survive as plain data.
    const job = JSON.parse(JSON.stringify(noted[0]!.job)) as VideoJob
    // The request gets a fresh signal because its own is already aborted.
    expect(await fetchVideoOfJob(job, { ...request, signal: new AbortController().signal })).toEqual({})
    expect(kept.map(({ type }) => type)).toEqual(['video/mp4'])
    // One request other than GET means that resuming placed no second order, and that leaving sent
    // no cancellation, which for fal would be a PUT.
    expect(server.requests.filter(({ method }) => method !== 'GET')).toHaveLength(1)
  })

  it('are waited for also when the computer slept for hours, and the network is not back at once', async () => {
    const clock = vi.spyOn(Date, 'now')
    // The first look moves the clock on by 3 * 3,600,000 ms, which is three hours, and fails like
    // a fetch without a network; the second look gives 'video'. Waiting must therefore survive
    // both the jump in time and the error.
    const look = vi.fn(async () => 'video').mockImplementationOnce(async () => {
      clock.mockReturnValue(Date.now() + 3 * 3_600_000)
      throw new TypeError('Failed to fetch')
    })
    expect(await untilMade(look, { model: 'Film', signal: new AbortController().signal })).toBe('video')
    // mockReturnValue has frozen Date.now, so the real clock must come back before other tests
    // run.
    clock.mockRestore()
  })

  it('whose service is out of reach for long can be fetched later', async () => {
    const { server, kept, noted, request, outcome } = await order('fal', { model: 'bytedance/seedance-2.0/text-to-video', prompt: 'forever' })
    // The server may stop only after the job is noted, or there would be nothing left to fetch by.
    await vi.waitFor(() => expect(noted).toHaveLength(1))
    await server.stop()
    expect(await outcome).toMatchObject({ isUnreached: true, errorMessage: expect.any(String) })
    // A second failed attempt again reports isUnreached and keeps no file, so the same job can be
    // tried once more.
    expect([await fetchVideoOfJob(noted[0]!.job!, request), kept]).toMatchObject([{ isUnreached: true }, []])
  })

  it.each<[Vendor, (address: string) => VideoJob]>([
    ['openRouter', address => ({ statusAddress: address })],
    ['fal', address => ({ status_url: address, response_url: address })],
  ])('of %s are not looked for elsewhere, whatever an imported conversation says', async (vendorId, jobAt) => {
    const stranger = await startVideoQueue()
    const { request, outcome } = await order(vendorId, { model: 'any' })
    // Only the request is needed here; how this first order ends does not matter.
    await outcome
    // The job names an address outside the vendor's endpoint. It must be refused before anything
    // is sent, which the empty list of the stranger's requests proves.
    expect((await fetchVideoOfJob(jobAt(stranger.address), request)).errorMessage).toContain('Video generation failed')
    expect(stranger.requests).toEqual([])
    // stop knows only the vendor's server, so this one is closed by hand.
    await stranger.stop()
  })

  it('that nobody wants any more are cancelled where they are made', async () => {
    const stopper = new AbortController()
    const { server, outcome } = await order('fal', { model: 'bytedance/seedance-2.0/text-to-video', prompt: 'forever', signal: stopper.signal })
    // More than two requests means that the order is placed and polling has begun, so there is
    // something to cancel.
    await vi.waitFor(() => expect(server.requests.length).toBeGreaterThan(2))
    stopper.abort()
    expect(await outcome).toEqual({ isAborted: true })
    // Waits, because the cancelling PUT may reach the server only after the outcome has settled.
    await vi.waitFor(() => expect(server.requests.at(-1)).toMatchObject({ method: 'PUT', path: expect.stringMatching(/cancel$/) }))
  })
})

// Two pictures fill start and end; a third turns all of them into references. Once b is chosen as
// the end frame, a and c are left out, because frames and references exclude each other.
it.each([
  ['frames by themselves, as long as there are few', ['a', 'b'], {}, { start: 'a', end: 'b', references: [], leftOut: [] }],
  ['references when there are more', ['a', 'b', 'c'], {}, { references: ['a', 'b', 'c'], leftOut: [] }],
  ['a frame that the user has chosen, and then no references', ['a', 'b', 'c'], { b: 'end' as const }, { end: 'b', references: [], leftOut: ['a', 'c'] }],
])('pictures become %s', (_, ids, roles, plan) => {
  expect(planPictures(ids, roles, videoAbilities('xai', { id: 'grok-imagine-video-1.5', metadata: { label: '' } })!)).toEqual(plan)
})

// Two pictures begin as a start and b end, so pressing a swaps them and pressing it again swaps
// them back. Of three, a becomes start and b end; pressing b again clears the roles, and without
// roles three pictures are references.
it.each([
  ['two change places', ['a', 'b'], ['a', 'a'], [{ b: 'start', a: 'end' }, { a: 'start', b: 'end' }]],
  ['of three each press chooses one, until all are references again', ['a', 'b', 'c'], ['a', 'b', 'b'], [{ a: 'start' }, { a: 'start', b: 'end' }, {}]],
])('frames are chosen by presses: %s', (_, ids, presses, expected) => {
  const abilities = videoAbilities('xai', { id: 'grok-imagine-video-1.5', metadata: { label: '' } })!
  let roles = {}
  // The assignment inside map both carries the roles to the next press and records them as the
  // result of this one.
  expect(presses.map(id => roles = nextRoles(id, ids, roles, abilities))).toEqual(expected)
})
