import type { MediaOutcome } from './mediaRequest.ts'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { startVideoQueue } from '#test/world/videoQueue.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { selectedAttachments, useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { stopAllJobs } from '#ui/core/background/jobs.ts'
import { Result } from '#ui/core/result.ts'
import { saveAttachments } from '#ui/data/attachments/attachments.ts'
import { ensureMediaStudioSessionAttachmentsFolder } from '#ui/data/attachments/mediaSessionFolder.ts'
import { fetchConversationTextChatSplitById } from '#ui/data/conversations/chatSplits.ts'
import { fetchConversationTextById, updateConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { saveAnnotated } from '../annotation/saveAnnotated.ts'
import { getImageStudioSplitUiState, hydrateMediaStudioState } from '../session/mediaSession.ts'
import { readMediaState } from '../session/mediaState.ts'
import { takeInCutRun } from '../session/takeInCutRun.ts'
import { videoTimes } from '../videos/videoJob.ts'
import { generateMedia } from './generateMedia.ts'
import { useMediaModels } from './mediaModels.ts'
import { noteJob, runMedia } from './mediaRun.ts'

// vi.mock is hoisted above the imports, so the factory loads its replacement with a dynamic import
// instead of using an imported name.
vi.mock('#ui/data/files/workspaceFiles.ts', async () => (await import('#test/testWorkspaceFiles.ts')).workspaceFiles)
vi.mock('#ui/context/reading/readBesidePage.ts', async () => ({ convertBesidePage: (await import('#ui/context/reading/convertFile.ts')).convertFile }))
// The stand-ins count as services outside, which take money for each order.
vi.mock('#ui/models/registry/isLocalHost.ts', () => ({ isLocalHost: () => false }))

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.stubGlobal('createImageBitmap', async () => ({ close() {} }))
  // The object is changed in place because the module that waits for videos shares it. Short
  // pauses keep the video tests quick.
  Object.assign(videoTimes, { firstPause: 10, longestPause: 10 })
})

/**
 * The order matters: the conversation is saved first, then the session of its split is taken and
 * hydrated. Tests may change `session.state` directly afterwards.
 */
async function openSession() {
  const world = await startChatWorld()
  onTestFinished(() => world.stop())
  const { session: chat, splitId } = await world.openNewChat()
  // Saves the conversation without a prompt, whose title would still be written during the next test.
  await chat.saveActiveConversation()
  const session = getImageStudioSplitUiState(splitId)
  await hydrateMediaStudioState(session)
  // A session that stays hydrated would be stored during the next test, in that test's stores.
  onTestFinished(() => void (session.isHydrated = false))
  // Searches at each call, so a model of a provider that a test adds later is found as well.
  const findModel = (modelId: string) => useLanguageModelsRegistryStore().availableLanguageModelInferenceProviders.flatMap(({ models }) => models).find(({ id }) => id === modelId)!
  const generate = (modelId: string, prompt: string) => {
    useSplitPrompt(splitId).value = prompt
    return generateMedia(session, [findModel(modelId)])
  }
  return { world, session, generate }
}

/**
 * `age` moves the start into the past, in milliseconds.
 */
const runOf = (modelId: string, providerId = 'record', age = 0) => ({ startedAt: Date.now() - age, modelId, providerId })

it('keeps where a video can be fetched when its service did not answer or the program quits', async () => {
  const { session } = await openSession()
  const model = { id: 'film', name: 'Film', providerId: 'record', metadata: { purpose: { video: true } } } as never
  const DAY_MS = 24 * 3_600_000

  // Lets one run end with the given outcome and answers the job found in the database, not the one
  // in memory: after a restart, the stored one is all there is.
  async function leftAfter(id: string, outcome: MediaOutcome, age = 0) {
    const entry = { id, prompt: 'Waves', run: runOf('film', 'record', age) }
    await runMedia(session, entry, { models: [model], count: 1 }, async () => {
      // The id doubles as the operation, so each expectation below shows whose job was kept.
      await noteJob(session, entry, { operation: id })
      // Plays the program quitting while the run is still under way. An abort alone would not tell
      // that from a stop by the user.
      if (outcome.isAborted)
        void stopAllJobs()
      return [{ ...outcome, model, items: [] }]
    })
    const { extras } = (await fetchConversationTextChatSplitById(session.splitId)).unwrap()!
    return (extras!.imageStudioState as unknown as typeof session.state).promptHistory.find(entry => entry.id === id)?.run?.job
  }
  // Without an answer from the service the job must stay, as the video may still be made. A plain
  // refusal clears it.
  expect(await leftAfter('away', { errorMessage: 'Failed to fetch', isUnreached: true })).toEqual({ operation: 'away' })
  expect(await leftAfter('refused', { errorMessage: 'Refused' })).toBeUndefined()
  // Differs from the first case in nothing but its start eight days ago, so age alone makes the
  // job go.
  expect(await leftAfter('old', { errorMessage: 'Failed to fetch', isUnreached: true }, 8 * DAY_MS)).toBeUndefined()
  expect(await leftAfter('quit', { isAborted: true })).toEqual({ operation: 'quit' })
})

it('fetches the video whose service did not answer, and orders no second one, when the same is asked for again', async () => {
  const { session, generate } = await openSession()
  const films = await startVideoQueue()
  onTestFinished(() => films.stop())
  const id = 'bytedance/seedance-2.0/text-to-video'
  const [provider] = (await useLanguageModelsRegistryStore().addNewLanguageModelsProvider({ name: 'Films', providerId: 'fal', credentials: { apiKey: 'key' }, models: [{ id, label: id, purpose: { video: true } }], extras: { inferenceEndpoint: films.address } }, {})).unwrap()
  // Orders directly at the queue, past generateMedia. This is the first POST in the count below,
  // and its answer holds the addresses that a real job would have.
  const { status_url, response_url } = await (await fetch(`${films.address}/${id}`, { method: 'POST', headers: { 'Authorization': 'Key key', 'Content-Type': 'application/json' }, body: '{"prompt":"Waves"}' })).json()
  // Replaces the whole prompt history with one entry that has a job. Without `attachments` it
  // matches any selection.
  const orderedWith = (attachments?: { id: string }[]) => session.state.promptHistory = [{ id: 'ordered', prompt: 'Waves', run: { ...runOf(id, provider!.id), attachments, job: { status_url, response_url } } }]
  orderedWith()

  await generate(id, 'Waves')
  expect(session.state.history).toMatchObject([{ outputType: 'video', prompt: 'Waves' }])
  const orders = () => films.requests.filter(({ method }) => method === 'POST').length
  // Still 1: the call fetched the ordered video. The next call finds no open job for the prompt
  // and orders anew, which makes 2.
  expect(orders()).toBe(1)
  await generate(id, 'Waves')
  expect(orders()).toBe(2)
  // The noted start picture is not selected now, so the lists differ and the same words are a new
  // order, the third.
  orderedWith([{ id: 'another start picture' }])
  await generate(id, 'Waves')
  expect(orders()).toBe(3)

  // A picture that was drawn meanwhile does not count for the missing one of two videos.
  orderedWith()
  session.state.promptHistory[0]!.run!.count = 2
  // Created later than the run began, so the time alone would count it as an output of the run.
  // Its prompt tells that it is not.
  session.state.history = [{ ...session.state.history[0]!, outputType: 'image', prompt: 'Fox', createdAt: Date.now() + 1000 }]
  await generate(id, 'Waves')
  // One of two videos came. Had the fox been counted, both would seem to be there and no failure
  // would be told.
  expect(session.failure?.message).toContain('1 output had arrived')
})

it('gives the pictures that a crash has left to the run that ordered them, while a video is waited for', async () => {
  const { session } = await openSession()
  const folderId = (await ensureMediaStudioSessionAttachmentsFolder({ conversationId: session.conversationId }))!.id
  // Minute 0 lies an hour back, so minute 12, the latest one used, is still in the past.
  const at = (minute: number) => Date.now() - 3_600_000 + minute * 60_000
  // Runs begin at minutes 0 and 10. The file of minute 1 falls to the first, those of minutes 11
  // and 12 to the second.
  const files = [['Waves v1', 1], ['Fox v1', 11], ['Fox v2', 12]] as const
  await Result.orThrow(saveAttachments(files.map(([name, minute]) => ({ id: name, name, type: 'image', fileId: name, folderId, extras: { source: 'generation' }, createdAt: new Date(at(minute)).toISOString() }))))
  const runAt = (minute: number) => ({ ...runOf('film'), startedAt: at(minute) })
  const state = readMediaState({ promptHistory: [{ id: 'film', prompt: 'Waves', run: { ...runAt(0), job: { id: '1' } } }, { id: 'done', prompt: 'Owl' }, { id: 'cut', prompt: 'Fox', run: runAt(10) }] })
  // Answers the outputs of the cut run alone, although the picture of the waiting run enters the
  // history as well.
  expect(await takeInCutRun(session, state)).toMatchObject({ outputIds: ['Fox v1', 'Fox v2'] })
  expect(state.history.map(({ prompt, attachmentId, generationIndex }) => [prompt, attachmentId, generationIndex])).toEqual([['Waves', 'Waves v1', 1], ['Fox', 'Fox v1', 2], ['Fox', 'Fox v2', 2]])
  // The first run stays because its job can still be fetched. The cut one is finished: it loses
  // `run` and points to its last output.
  expect(state.promptHistory).toMatchObject([{ run: { job: { id: '1' } } }, { id: 'done' }, { historyAttachmentId: 'Fox v2' }])
  expect(state.promptHistory[2]).not.toHaveProperty('run')
})

it('stays with the model that has drawn, and asks no other when that is gone', async () => {
  const { session, generate } = await openSession()
  const registry = useLanguageModelsRegistryStore()
  // The id is taken out so that the same record can be added again as a different provider.
  const { id, ...record } = registry.savedLanguageModelsProviders[0]!
  registry.loadStatusState = 'success'
  await generate('m-image', 'A lighthouse')
  // Gives the computed values and watchers an owner outside a component, so that they end with the
  // test.
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const { model, isLoading } = scope.run(() => useMediaModels(session))!
  await vi.waitFor(() => expect(model.value?.id).toBe('m-image'))
  // Added before the first is removed, so a model with the same id is on offer all the time and
  // could wrongly be taken.
  await Result.orThrow(registry.addNewLanguageModelsProvider({ ...record, name: 'Paid elsewhere' }))
  await Result.orThrow(registry.removeModelsProvider(id))
  // Both values are checked, because no model while still loading would be a passing state and not
  // the final answer.
  await vi.waitFor(() => expect([model.value, isLoading.value]).toEqual([undefined, false]))
  // Older sessions only know it by their outputs.
  session.state.selectedModelKeys = []
  expect(session.state.history).toHaveLength(1)
  // With no key, the last output decides. Its provider is unknown by now, which still counts as a
  // choice, so nothing else fills the gap.
  expect(model.value).toBeUndefined()
  // A picture from a chat tells the chat's model, which draws none.
  session.state.history = [{ ...session.state.history[0]!, modelId: 'm-ok', providerId: registry.savedLanguageModelsProviders[0]!.id }]
  // A known model that neither draws nor films is passed over in the history. Nothing is chosen
  // then, and one of the options steps in.
  expect(model.value?.metadata.purpose?.image).toBe(true)
})

it('counts as activity, so that a session in use is not archived', async () => {
  const { session, generate } = await openSession()
  // Set after openSession has saved the conversation, so the run is what has to change it.
  const formerly = '2025-01-01 00:00:00'
  await Result.orThrow(updateConversationText(session.conversationId, { lastActivityAt: formerly }))
  await generate('m-image', 'A lighthouse')
  expect((await fetchConversationTextById(session.conversationId)).unwrap()!.lastActivityAt).not.toBe(formerly)
})

it('ends at once when it is stopped, and takes in the picture that comes all the same', async () => {
  const { world, session, generate } = await openSession()
  const run = generate('m-image-slow', 'Draw a fox')
  // Waits until the request has reached the service. A stop before that would leave no picture to
  // come late.
  await expect.poll(() => world.pictureRequests()).toHaveLength(1)
  session.run!.stop()
  await run
  // The run has settled while its picture is still being made, hence the empty history.
  expect([session.isGenerating, session.state.history]).toEqual([false, []])
  // Polled, since the picture arrives after the run and no promise of it is at hand here.
  await expect.poll(() => session.state).toMatchObject({ history: [{ prompt: 'Draw a fox' }], spotlightImageIds: [expect.any(String)] })
})

it('sends a drawn-on copy in the place of its picture, which may show what was covered', async () => {
  const { session } = await openSession()
  const selected = () => selectedAttachments(session.splitId).map(({ id }) => id)
  // Answers the id of the copy, which saveAnnotated puts first among the active images. An
  // undefined result means that it was stored.
  async function drawOn(id: string): Promise<string> {
    expect(await saveAnnotated(session, id, new Blob(['covered'], { type: 'image/png' }))).toBeUndefined()
    return session.state.activeImageIds[0]!
  }
  await useSplitChoices(session.splitId).choose('attachments', ['passport', 'frame'].map(id => ({ id, isSelected: true })))
  session.frameRoles = { passport: 'end' }
  const copy = await drawOn('passport')
  // The copy takes over both the position and the role of its picture, so the end frame of a video
  // stays the end frame.
  expect(selected()).toEqual([copy, 'frame'])
  expect(session.frameRoles[copy]).toBe('end')
  const second = await drawOn(copy)
  expect(selected()).toEqual([second, 'frame'])
  // The copy of one picture stays when another one is covered.
  const ofFrame = await drawOn('frame')
  expect(selected()).toEqual([second, ofFrame])
  // Who has missed a digit covers the picture itself once more.
  const third = await drawOn('passport')
  // 'passport' itself is no longer selected. Its new copy must still replace `second`, a copy of a
  // copy, or the picture would be sent twice.
  expect(selected()).toEqual([third, ofFrame])
})
