// @vitest-environment happy-dom
import type { SplitPresetTemplate } from '#ui/data/schema/splitPresets.ts'
import type { PresetOption } from './splitTemplates.ts'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { useSplitSync } from '#ui/chat/split/useSplitSync.ts'
import { useStoredPrompt } from '#ui/chat/split/useStoredPrompt.ts'
import { useDynamicSelection } from '#ui/context/selector/dynamicSelection.ts'
import * as toasts from '#ui/core/notices/toast.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { saveAttachments } from '#ui/data/attachments/attachments.ts'
import { addPersona } from '#ui/data/personas/personas.ts'
import { createShadowPersonaRecord } from '#ui/data/personas/shadowPersonas.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { restoreUserPersona } from '#ui/personas/users/chat/splitUserPersona.ts'
import { useUserPersonasStore } from '#ui/personas/users/userPersonasStore.ts'
import { startTurnstile } from '#ui/prompts/turnstiles/queue/keptQueue.ts'
import { useSplitTurnstileQueue } from '#ui/prompts/turnstiles/queue/splitQueues.ts'
import { formIdOf, usePresetEditor } from './presetEditor.ts'
import { presets } from './room.ts'
import { alignSharedValues, changeTemplate } from './sharedValues.ts'
import { useSplitPresetsStore } from './splitPresetsStore.ts'
import { keepOptions, PRESET_OPTIONS, toTemplate } from './splitTemplates.ts'

describe('what templates share', () => {
  // Builds a template that shares nothing but its prompt. With `syncState` false it still names
  // `userPrompt` in `syncEntities`, yet must count as not sharing.
  const sharing = (id: string, userPrompt: string | undefined, syncState = true): SplitPresetTemplate => ({ id, userPrompt, syncState, syncEntities: ['userPrompt'] })
  const prompts = (templates: SplitPresetTemplate[]) => templates.map(({ userPrompt }) => userPrompt)

  // Each row holds a title, the templates, the id of the one that joins, and the prompts expected.
  // In the first row the empty prompt of `a` counts as none, so 'B' is the first value and also
  // replaces 'C'. In the third, `a` joins and is therefore asked last, so 'B' wins although `a`
  // stands first. In the fourth, `b` has nothing to give, and the joining `a` supplies the value
  // after all.
  it.each([
    ['is what the first of them has', [sharing('a', ''), sharing('b', 'B'), sharing('c', 'C')], undefined, ['B', 'B', 'B']],
    ['leaves alone who is not in sync, and who shares something else', [sharing('a', 'A'), sharing('b', 'B', false), { userPrompt: 'C' }], undefined, ['A', 'B', 'C']],
    ['is taken over by who joins', [sharing('a', 'A'), sharing('b', 'B')], 'a', ['B', 'B']],
    ['comes from who joins where the others have none', [sharing('a', 'A'), sharing('b', undefined)], 'a', ['A', 'A']],
  ])('%s', (_, templates, joiningId, expected) => expect(prompts(alignSharedValues(templates, joiningId))).toEqual(expected))

  it('changes in all of them, also when it is taken away', () => {
    // The empty prompt reaches `a` because both templates share that field, whereas `splitSize` is
    // not among the shared ones and stays with `b`. Template `c` names no shared fields and keeps
    // its 'C'.
    const changed = changeTemplate([sharing('a', 'A'), sharing('b', 'A'), { id: 'c', userPrompt: 'C' }], 'b', { userPrompt: '', splitSize: 20 })
    expect(changed.map(({ userPrompt, splitSize }) => [userPrompt, splitSize])).toEqual([['', undefined], ['', 20], ['C', undefined]])
  })
})

it('leaves out what its user does not want in it, also what a persona has written into the prompt', () => {
  // `promptBeforePersona` holds the prompt as it was before the persona and the text that the
  // persona joined to it, here the second paragraph.
  const template = { id: 'a', modelInfo: { id: 'm', providerId: 'p' }, systemPrompt: { text: 'Be brief.\n\nI am Ada.' }, selectableAttachments: [{ id: 'f' }], personaInfo: { id: 'ada' }, turnstileEntries: [], extras: { promptBeforePersona: { text: 'Be brief.', joined: 'I am Ada.' } } }
  // The speaker is not kept, so 'I am Ada.' is cut from the prompt and the blank lines before it
  // are trimmed. The record of the earlier prompt goes as well, which leaves `extras` as an empty
  // object and not undefined.
  expect(keepOptions(template, ['systemPrompt', 'attachments'])).toEqual({ id: 'a', modelInfo: template.modelInfo, systemPrompt: { text: 'Be brief.' }, selectableAttachments: [{ id: 'f' }], extras: {} })
  // `promptBeforePersona` belongs to two options, the system prompt and the speaker. Dropping one
  // of them is enough to remove it, even though the speaker stays here.
  expect(keepOptions(template, ['speaker'])).toEqual({ id: 'a', modelInfo: template.modelInfo, personaInfo: { id: 'ada' }, extras: {} })
  // With every option kept, nothing may be lost, not even the empty `turnstileEntries`.
  expect(keepOptions(template, Object.keys(PRESET_OPTIONS) as PresetOption[])).toEqual(template)
})

// These tests run against a chat world that is started anew for each of them, with the real store
// and editor. Only the toasts, the local storage and, in single tests, a loader or the console are
// replaced.
describe('a preset', () => {
  let world: Awaited<ReturnType<typeof startChatWorld>>
  let closeRoom: () => void
  const told = vi.fn()
  beforeEach(async () => {
    told.mockReset()
    // A storage that remembers nothing, so no test finds what another one has written there.
    vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
    vi.spyOn(toasts, 'useAppToast').mockReturnValue({ add: told } as never)
    world = await startChatWorld()
    // The room's own answers do not include `startTurnstile`. It is added here because opening a
    // preset with queued entries has to reach a queue.
    closeRoom = openRoomForTest({ ...presets, answers: { ...presets.answers, startTurnstile } })
  })
  afterEach(async () => {
    // Closed in the reverse order of opening: the room was opened in the running world, so it goes
    // first.
    closeRoom()
    await world.stop()
  })

  // The form id is derived from the preset's id, so opening the same preset twice leads to the
  // same form. The test of unsaved changes depends on that.
  async function openEditor(presetId: string) {
    const editor = usePresetEditor(formIdOf(presetId))
    editor.isShown = true
    await editor.load()
    return editor
  }

  // Saves two quite different splits as one preset, opens it, and compares the new splits with the
  // old ones. The setup also refers to a toolset and a persona that do not exist, to see that they
  // are dropped and reported.
  it('opens as the splits that it was made from', async () => {
    const { session, splitId } = await world.openNewChat('m-ok')
    const ada = (await addPersona({ name: 'Ada', systemPrompt: { text: 'I am Ada' } })).unwrap()
    const watcher = (await createShadowPersonaRecord({ name: 'Watcher', personaId: ada.id, config: { updateTrigger: 'manual' } })).unwrap()
    const other = await session.addNewSplit()
    // No toolset has this id. Together with the persona 'nobody' of the other split, it makes up
    // the '1 toolset, 1 persona' in the toast expected at the end.
    await useSplitChoices(splitId).choose('toolsetsInfo', { toolsetIds: ['gone'] })
    await useSplitChoices(splitId).choose('personaInfo', { id: ada.id })
    await useSplitChoices(other.id).load('personaInfo', { id: 'nobody' })
    // Switched off in the second split only, so that the first can show that sync stays on where
    // it was on.
    useSplitSync(other.id).isCurrentlySyncing.value = false
    other.renderingProps.size = 30
    startTurnstile(other.id, { entries: [{ prompt: 'Step one' }] })
    // `monitoredSplits` names a split of the old conversation, and the count of 4 belongs to that
    // conversation's progress. The first must be translated to a new id and the second must not be
    // carried over.
    session.activeConversation.shadowPersonaSettings = { shadowPersonaId: watcher.id, isActive: true, monitoredSplits: [other.id], messageCountSinceProcess: 4 }
    // The shadow persona belongs to the conversation and not to a split, so the first template
    // alone carries its settings and the others have null.
    const templates = session.visibleSplits.map((split, index) => ({ ...toTemplate(split), conversationShadowPersonaSettings: index ? null : session.activeConversation.shadowPersonaSettings }))
    const { id } = (await useSplitPresetsStore().saveSplitPreset({ name: 'Pair', templates })).unwrap()

    await session.loadConversation({ presetId: id })
    const [first, second] = session.availableSplits
    // The first split must be a new one and not the split that the preset was made from, or
    // changes in the new conversation would reach the old one.
    expect([first!.id, second!.id]).not.toContain(splitId)
    expect(first).toMatchObject({ modelInfo: { id: 'm-ok' }, personaInfo: { id: ada.id }, renderingProps: { isSyncOn: true } })
    expect(second).toMatchObject({ personaInfo: null, renderingProps: { isSyncOn: false, size: 30 } })
    expect(useSplitTurnstileQueue(second!.id).allQueuedEntries.value.map(({ entry }) => entry)).toEqual([{ prompt: 'Step one' }])
    // The second template was made from the monitored split, so the id expected here is that of
    // the second new split. `messageCountSinceProcess` is missing on purpose.
    expect(session.activeConversation.shadowPersonaSettings).toEqual({ shadowPersonaId: watcher.id, isActive: true, monitoredSplits: [second!.id] })
    expect(told).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ detail: '1 toolset, 1 persona' }))
  })

  // The same empty user persona means two things, depending on whether a default existed when the
  // template was made. Both cases are opened after Mara has become the default.
  it('opens with nobody as the user where nobody was chosen, and else with the default user persona', async () => {
    // Restoring the user persona is done by a hook of another room, so it is registered for this
    // test and taken away when the test ends.
    onTestFinished(openRoomForTest({ openSplit: [restoreUserPersona] }))
    const users = useUserPersonasStore()
    const { session } = await world.openNewChat('m-ok')
    // Taken before there is a default user persona: having none says nothing about what the user
    // wants, and `isUserNobody` stays undefined.
    const unaware = toTemplate(session.availableSplits[0]!)
    const mara = (await users.addUserPersona({ name: 'Mara', description: null, avatarImageDataUrl: null, avatarIconName: null, memories: [] })).unwrap()
    await users.setDefaultUserPersona(mara.id)
    // The split still has no user persona, but now there is a default that it does not use. The
    // template therefore gets `isUserNobody`, and Mara must not appear.
    const aware = toTemplate(session.availableSplits[0]!)
    for (const [template, name] of [[unaware, 'Mara'], [aware, undefined]] as const) {
      const { id } = (await useSplitPresetsStore().saveSplitPreset({ name: `For ${name}`, templates: [template] })).unwrap()
      await session.loadConversation({ presetId: id })
      await world.openSplit(session.availableSplits[0]!.id)
      expect(session.availableSplits[0]!.userPersonaInfo?.name).toBe(name)
    }
  })

  it('keeps its prompt and files, while what was written beside them waits for the next conversation', async () => {
    const { session } = await world.openNewChat('m-ok')
    const [guide, own] = (await saveAttachments(['guide', 'own'].map(name => ({ type: 'document', name, fileId: name })))).unwrap()
    const { id } = (await useSplitPresetsStore().saveSplitPreset({ name: 'Review', templates: [{ id: 'a', userPrompt: 'Review this.', selectableAttachments: [{ id: guide!.id, isSelected: true }] }] })).unwrap()
    // Loads a conversation and runs `useStoredPrompt` for its first split in an effect scope of
    // its own, since no component is mounted that would own its watchers. The scope is stopped
    // when the test ends.
    const open = async (request: object) => {
      await session.loadConversation(request)
      const splitId = session.availableSplits[0]!.id
      const scope = effectScope()
      scope.run(() => useStoredPrompt(splitId))
      onTestFinished(() => scope.stop())
      return { prompt: useSplitPrompt(splitId), choices: useSplitChoices(splitId) }
    }
    const { prompt, choices } = await open({ presetId: id })
    // The first line comes from the preset and the second is what the user adds. Only the second
    // may move on to the next conversation.
    prompt.value = 'Review this.\n\nBe kind.'
    await choices.choose('attachments', [...choices.chosen.attachments!, { id: own!.id, isSelected: true }])
    // No preset is asked for this time. The prompt and the file of the preset stay behind, and 'Be
    // kind.' is left without the blank lines that separated it.
    const next = await open({})
    expect([next.prompt.value, next.choices.chosen.attachments]).toEqual(['Be kind.', [{ id: own!.id, isSelected: true }]])
  })

  it('that is gone gives way to an ordinary new conversation', async () => {
    // The missing preset is expected to be logged as an error, which would clutter the test's
    // output.
    vi.spyOn(console, 'error').mockImplementation(() => {})
    const tellError = vi.spyOn(toasts, 'tellError')
    const { session } = await world.openNewChat()
    await session.loadConversation({ presetId: 'gone' })
    // The failure must not leave a conversation without splits, and the user is told once, not
    // once per split.
    expect(session.availableSplits).toHaveLength(1)
    expect(tellError).toHaveBeenCalledOnce()
  })

  it('is edited with the composer\'s pickers, whose choices go to all splits that share them', async () => {
    const store = useSplitPresetsStore()
    // `syncState` is not given here and counts as on. Template `c` sets it to false and so shares
    // nothing, although it names the same field.
    const shared = { modelInfo: { id: 'm-ok', providerId: 'p' }, syncEntities: ['toolsetsInfo'] }
    const { id } = (await store.saveSplitPreset({ name: 'Pair', templates: [{ ...shared, id: 'a' }, { ...shared, id: 'b', splitSize: 40 }, { ...shared, id: 'c', syncState: false }] })).unwrap()
    const editor = await openEditor(id)
    // Opening alone is no change, so there is nothing to save yet.
    expect(editor.canSave).toBe(false)
    // The pickers work on a choices id and know nothing of templates. The editor has to take the
    // choice from `b` to its template and on to `a`.
    await useSplitChoices(editor.choicesIdOf('b')).choose('toolsetsInfo', { toolsetIds: ['t'] })
    expect(useSplitChoices(editor.choicesIdOf('a')).chosen.toolsetsInfo).toEqual({ toolsetIds: ['t'] })
    editor.reorder([editor.templates[1]!, editor.templates[0]!, editor.templates[2]!])
    await editor.save()
    expect(store.findSplitPreset(id)!.templates).toMatchObject([{ id: 'b', splitSize: 40, toolsetsInfo: { toolsetIds: ['t'] } }, { id: 'a', toolsetsInfo: { toolsetIds: ['t'] } }, { id: 'c' }])
    // Checked apart from the others, as `toMatchObject` would pass over a toolset that had wrongly
    // reached `c`.
    expect(store.findSplitPreset(id)!.templates[2]!.toolsetsInfo).toBeFalsy()

    // What is typed and not saved is there again when the form opens the next time.
    editor.name = 'Trio'
    // The editor notices the new name a little later and not in the same tick, so leaving at once
    // could miss it.
    await vi.waitFor(() => expect(editor.isDirty).toBe(true))
    await editor.leave()
    const again = await openEditor(id)
    expect([again.name, again.isDirty]).toEqual(['Trio', true])
    await again.leave()

    // Templates that were changed elsewhere meanwhile stay so.
    const { name, templates } = store.findSplitPreset(id)!
    // Written through the store and not the editor: `b` gets another size, and `d` takes the place
    // of `c`. The draft holds only a changed name, so 'Trio' must survive while the templates come
    // from the store.
    await store.updateSplitPreset(id, { name, templates: [{ ...templates[0], splitSize: 70 }, templates[1]!, { id: 'd', modelInfo: templates[0]!.modelInfo }] })
    const last = await openEditor(id)
    expect([last.name, ...last.templates.map(template => [template.id, template.splitSize])]).toEqual(['Trio', ['b', 70], ['a', undefined], ['d', undefined]])
    // Discarding goes back to what is stored now, including the name 'Pair'.
    last.discard()
    expect([last.name, last.isDirty]).toEqual(['Pair', false])
  })

  it('has the name that was typed while its model was still looked for, and the next one begins without', async () => {
    // Keeps the model's loading open until `findModel` is called, which gives the test a moment in
    // which to type.
    const { promise: modelFound, resolve: findModel } = Promise.withResolvers<void>()
    vi.spyOn(useLanguageModelsRegistryStore(), 'loadActiveModel').mockReturnValue(modelFound)
    const editor = usePresetEditor(formIdOf())
    editor.isShown = true
    // Not awaited yet: the name has to be set while `load` is still waiting, and must not be
    // overwritten when it goes on.
    const loading = editor.load()
    editor.name = 'Pair'
    findModel()
    await loading
    expect([editor.name, editor.isDirty]).toEqual(['Pair', true])
    // The replaced loader resolves without choosing a model, so the template is given one by hand
    // before it is saved.
    editor.change(editor.templates[0]!.id, { modelInfo: { id: 'm-ok', providerId: 'p' } })
    expect(await editor.save()).toMatchObject({ name: 'Pair' })
    // The form for a new preset has the same id each time. After a successful save it must begin
    // empty and not show the preset just made.
    await editor.load()
    expect([editor.name, editor.isDirty]).toEqual(['', false])
    await editor.leave()
  })

  it('shows and keeps the folders into which the model may look', async () => {
    const store = useSplitPresetsStore()
    const selection = { includeAllAttachments: true, folderIds: [] }
    const { id } = (await store.saveSplitPreset({ name: 'Reader', templates: [{ id: 'a', modelInfo: { id: 'm-ok', providerId: 'p' }, extras: { attachmentsStudioDynamicSelection: selection } }] })).unwrap()
    const editor = await openEditor(id)
    const dynamic = useDynamicSelection(editor.choicesIdOf('a'))
    // The stored selection has to reach the picker without making the form look changed.
    expect([dynamic.selection, editor.canSave]).toEqual([selection, false])
    const extrasAfter = async (includeAllAttachments: boolean) => {
      await dynamic.choose({ includeAllAttachments, folderIds: [] })
      await editor.save()
      return store.findSplitPreset(id)!.templates[0]!.extras
    }
    // Neither all attachments nor a folder is the same as no selection, so the key disappears from
    // the extras instead of being stored as an empty choice.
    expect(await extrasAfter(false)).toEqual({})
    expect(await extrasAfter(true)).toMatchObject({ attachmentsStudioDynamicSelection: selection })
  })
})
