/*
 * Runs personas and crews through a whole chat: chosen, answering, changed, deleted and restored.
 * The tests read the models and messages of the requests that reached the chat world, and what the
 * split has chosen afterwards. A room is opened before each test with the persona lookup and the
 * restoring of speakers; tests in which a crew answers open another that adds the crew lookup.
 * Deleting through the stores is what sets off goOnWithout, which several tests examine by its
 * effects.
 */
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { sql } from 'drizzle-orm'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { createPersonaVersion } from '#ui/data/personas/personaVersions.ts'
import { useCrewsStore } from '../library/crewsStore.ts'
import { usePersonasStore } from '../library/personasStore.ts'
import { findActiveCrew, useActiveCrew } from './activeCrew.ts'
import { findActivePersona, useActivePersona } from './activePersona.ts'
import { restoreSpeakers } from './restoreSpeakers.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => {
  world = await startChatWorld()
  onTestFinished(openRoomForTest({ answers: { activePersona: findActivePersona }, openSplit: [restoreSpeakers] }))
})
afterEach(() => world.stop())

/**
 * The mode is set so that the first test can compare the whole system message with this text.
 */
const addPersona = async (name: string, extras = {}, partialModelInfo?: ModelInfo) => (await usePersonasStore().savePersona({ name, systemPrompt: { text: `I am ${name}.`, mode: 'replace' }, extras, partialModelInfo })).unwrap()
const run = (statement: string) => getWorkspaceDb().run(sql.raw(statement))

it('answers as the persona in its version in force, until the persona is deleted', async () => {
  const { split, splitId } = await world.openNewChat()
  const ada = await addPersona('Ada', { contextMessagesCount: 4 })
  const active = useActivePersona(splitId)
  await active.setActivePersona(ada)

  // A version that was only saved says nothing yet.
  const edited = (await usePersonasStore().updatePersona(ada.id, { systemPrompt: { text: 'Draft' } })).unwrap()
  await createPersonaVersion(edited)
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  expect(world.chatRequests()[0].messages[0]).toEqual({ role: 'system', content: 'I am Ada.' })

  // The split's own settings come before the persona's, and 0 stands for all messages.
  expect(active.activePersona).toMatchObject({ extras: { contextMessagesCount: 4 }, isAutoResponder: false })
  await active.change({ contextMessagesCount: 0, isAutoResponder: true })
  // The store computes its persona after an await, so the change shows a little later.
  await vi.waitFor(() => expect(active.activePersona).toMatchObject({ extras: { contextMessagesCount: 0 }, isAutoResponder: true }))

  await usePersonasStore().deletePersonas([ada.id])
  expect(useSplitChoices(splitId).chosen.personaInfo).toBeNull()
  await split.submitAndSync({ prompt: 'Still there?' })
  await world.untilIdle(split)
  // With no persona left, the user's message comes first and no system prompt precedes it.
  expect(world.chatRequests().at(-1).messages[0]).toMatchObject({ role: 'user' })
})

it.each([['persona', 'm-reason'], ['crew', 'm-reason'], ['persona', undefined]])('goes on with the own model of a %s that is gone: %s', async (kind, own) => {
  onTestFinished(openRoomForTest({ answers: { activeCrew: findActiveCrew } }))
  const { session } = await world.openNewChat()
  session.startTransientConversation({ isCrewSession: kind === 'crew' })
  const splitId = session.availableSplits[0]!.id
  const split = await world.openSplit(splitId)
  // Ada's model and the one chosen later are at the same provider, so the model ids alone tell
  // them apart in the requests.
  const { providerId } = useLanguageModelInfoStore(splitId).languageModelInfo.modelInfo!
  const ada = await addPersona('Ada', {}, own ? { id: own, providerId } : undefined)
  const crew = (await useCrewsStore().createCrew({ name: 'Crew', personaIds: [ada.id] })).unwrap()
  await (kind === 'crew' ? useActiveCrew(splitId).setActiveCrew(crew) : useActivePersona(splitId).setActivePersona(ada))
  const ask = async () => {
    await split.submitAndSync({ prompt: 'For your ears only' })
    await world.untilIdle(split)
    return world.chatRequests().map(({ model }) => model)
  }
  // Without a model of her own, Ada answers with the chat's, m-ok.
  const first = own ?? 'm-ok'
  expect(await ask()).toEqual([first])
  // The user chooses another model for the chat; only one that the speaker had for itself comes before it.
  await useLanguageModelInfoStore(splitId).loadLanguageModelInfo({ id: 'm-tool', providerId })
  await (kind === 'crew' ? useCrewsStore().deleteCrews([crew.id]) : usePersonasStore().deletePersonas([ada.id]))
  // The requests add up, so the second list includes the first. With m-reason both entries are
  // m-reason, and the user's m-tool is passed over; without a model of her own, m-ok is followed
  // by m-tool.
  expect(await ask()).toEqual([first, own ?? 'm-tool'])
})

it.each([['persona', 'first'], ['crew', 'first'], ['persona', 'second']])('keeps what waits with the model of a %s that is gone, as the %s prompt', async (kind, place) => {
  onTestFinished(openRoomForTest({ answers: { activeCrew: findActiveCrew } }))
  const { session } = await world.openNewChat()
  session.startTransientConversation({ isCrewSession: kind === 'crew' })
  const splitId = session.availableSplits[0]!.id
  const split = await world.openSplit(splitId)
  // For the second prompt there is an earlier reply, given without a persona; for the first there
  // is none at all. Either way goOnWithout finds no persona context and has to go by the prompt
  // that waits.
  if (place === 'second') {
    await split.submitAndSync({ prompt: 'For everybody' })
    await world.untilIdle(split)
  }
  const { providerId } = useLanguageModelInfoStore(splitId).languageModelInfo.modelInfo!
  const ada = await addPersona('Ada', {}, { id: 'm-reason', providerId })
  const crew = (await useCrewsStore().createCrew({ name: 'Crew', personaIds: [ada.id] })).unwrap()
  await (kind === 'crew' ? useActiveCrew(splitId).setActiveCrew(crew) : useActivePersona(splitId).setActivePersona(ada))
  // Has to be there before the deletion, for goOnWithout looks for a waiting prompt or attachment
  // at that moment.
  split.prompt = 'For your ears only'
  await (kind === 'crew' ? useCrewsStore().deleteCrews([crew.id]) : usePersonasStore().deletePersonas([ada.id]))
  await split.submitAndSync({ prompt: split.prompt })
  await world.untilIdle(split)
  expect(world.chatRequests().at(-1)).toMatchObject({ model: 'm-reason' })
})

it('lets go of a crew that is gone, but not of one that could not be read', async () => {
  const { splitId } = await world.openNewChat()
  const { chosen, choose } = useSplitChoices(splitId)
  await choose('crewInfo', { id: 'elsewhere' })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Without its table the crews cannot be read, so loadCrews answers false and the choice must
  // stay.
  await run('ALTER TABLE crews RENAME TO away')
  await restoreSpeakers(splitId)
  expect(chosen.crewInfo).toEqual({ id: 'elsewhere' })
  await run('ALTER TABLE away RENAME TO crews')
  // The failure left the store unloaded, so this call reads again, and now the crew is known to be
  // missing.
  await restoreSpeakers(splitId)
  expect(chosen.crewInfo).toBeNull()
})

it('lets the crew answer that was asked, also when another conversation is open by then', async () => {
  // The hook switches conversations between submitting and sending. It may name the session before
  // the line that declares it, since it runs later, on the submit.
  onTestFinished(openRoomForTest({ answers: { activeCrew: findActiveCrew }, beforeSend: [async () => void session.startTransientConversation({})] }))
  const { session } = await world.openNewChat()
  session.startTransientConversation({ isCrewSession: true })
  const splitId = session.availableSplits[0]!.id
  const split = await world.openSplit(splitId)
  const crew = (await useCrewsStore().createCrew({ name: 'Crew', personaIds: [(await addPersona('Ada')).id, (await addPersona('Bob')).id] })).unwrap()
  await useActiveCrew(splitId).setActiveCrew(crew)
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  expect(world.chatRequests().map(({ messages }) => messages[0].content)).toEqual([expect.stringContaining('I am Ada.'), expect.stringContaining('I am Bob.')])
})

it('shows a crew as it is stored, also when a change could not be', async () => {
  const { splitId } = await world.openNewChat()
  const [ada, bob] = [await addPersona('Ada'), await addPersona('Bob')]
  const store = useCrewsStore()
  const crew = (await store.createCrew({ name: 'Crew', personaIds: [ada.id, bob.id] })).unwrap()
  const active = useActiveCrew(splitId)
  await active.setActiveCrew(crew)
  const responding = () => active.activeCrew!.personas.map(({ shouldRespond }) => shouldRespond)

  // Not awaited yet: the store shows the change before it is written, so the next check must pass
  // at once.
  const changing = store.setShouldRespond(crew.id, active.activeCrew!.personas.slice(0, 1), false)
  expect(responding()).toEqual([false, true])
  expect((await changing).isOk).toBe(true)

  await run(`CREATE TRIGGER refuse BEFORE UPDATE ON crewPersonas BEGIN SELECT RAISE(ABORT, 'no'); END`)
  // Both members are passed, but Ada's value is false already, so only Bob's is changed and taken
  // back. Undoing it for both would show true for Ada as well.
  expect((await store.setShouldRespond(crew.id, active.activeCrew!.personas, false)).isErr).toBe(true)
  expect(responding()).toEqual([false, true])

  await usePersonasStore().deletePersonas([bob.id])
  expect(active.activeCrew!.personas.map(({ persona }) => persona.name)).toEqual(['Ada'])
})
