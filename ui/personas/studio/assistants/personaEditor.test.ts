// @vitest-environment happy-dom
import { sql } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { createApp, onUnmounted, ref, watch } from 'vue'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { cleanupSplitState } from '#ui/chat/session/splitState.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { provideToasts } from '#ui/core/notices/toast.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { addPersona } from '#ui/data/personas/personas.ts'
import { resolvePersonaVersion } from '#ui/data/personas/personaVersions.ts'
import { fetchPersonaTagNames } from '#ui/data/tags/tags.ts'
import { usePersonasStore } from '../../library/personasStore.ts'
import { formIdOf, usePersonaEditor } from './usePersonaEditor.ts'

const personaId = 'p'
const formId = formIdOf(personaId)
// Drafts and split state are keyed by persona and form, not by test, so they are cleared before
// the new database and Pinia are set up. The seeded persona has an odd number of examples on
// purpose: one question without an answer.
beforeEach(async () => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
  useDraft(() => `persona:${personaId}`).value = undefined
  cleanupSplitState({ chatSplitId: formId })
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  await addPersona({ id: personaId, name: 'Ann', systemPrompt: { text: 'one' }, extras: { mood: 'calm' }, fewShotPrompts: [{ type: 'user', text: 'Q' }] })
})

/**
 * Without an id this opens the form of a new persona. Setting isShown stands in for the mounted
 * page: while it is true, a finished save does not go on to end the editor.
 */
async function openEditor(personaId?: string) {
  const editor = usePersonaEditor(formIdOf(personaId))
  editor.isShown = true
  await editor.load()
  return editor
}
/** Leaves the editor as its page does. */
async function leave(editor: Awaited<ReturnType<typeof openEditor>>) {
  // The unmount hook runs synchronously within unmount(), so the promise is assigned by the time
  // it is awaited.
  let left: Promise<void>
  const page = createApp({ setup: () => onUnmounted(() => left = editor.leave()), render: () => null })
  page.mount(document.createElement('div'))
  page.unmount()
  await left!
}
/**
 * Reads the version that the persona answers with, which can differ from the one open in the
 * editor.
 */
const textInForce = async ({ persona }: Awaited<ReturnType<typeof openEditor>>) => (await resolvePersonaVersion(persona!)).unwrap().systemPrompt.text

it('saves into the version that is open; another one holds only when the user says so', async () => {
  const editor = await openEditor(personaId)
  // The added empty answer does not count as a change, because the stored copy went through the
  // same pairing as the draft.
  expect([editor.isDirty, editor.draft.fewShotPrompts]).toEqual([false, [{ type: 'user', text: 'Q' }, { type: 'assistant', text: '' }]])
  editor.draft.systemPrompt.text = 'two'
  await editor.saveAsVersion('Second')
  // Version 2 is now open and has nothing unsaved, yet chats still get 'one': making a version
  // does not activate it.
  expect([editor.version!.versionNumber, editor.isDirty, await textInForce(editor)]).toEqual([2, false, 'one'])
  editor.draft.systemPrompt.text = 'two, better'
  editor.draft.tags = ['work']
  await editor.save()
  // The newest version comes first, and there are still two of them: save() wrote over version 2
  // instead of adding a third.
  expect(editor.versions.map(({ systemPrompt }) => systemPrompt.text)).toEqual(['two, better', 'one'])
  expect((await fetchPersonaTagNames()).unwrap().get(personaId)).toEqual(['work'])
  expect(editor.persona!.extras).toEqual({ mood: 'calm' })

  await editor.activate(editor.versions[0]!.id)
  expect(await textInForce(editor)).toBe('two, better')
  // Unsaved words survive the deletion of the version that they were typed for.
  editor.draft.systemPrompt.text = 'three'
  // This version is both open and active. With it gone, 'one' is in force again, and the typed
  // 'three' is put back over it, which leaves the draft dirty.
  await editor.deleteVersion(editor.versions[0]!.id)
  expect([await textInForce(editor), editor.draft.systemPrompt.text, editor.isDirty]).toEqual(['one', 'three', true])
})

it('has one name, also where an older version holds in chats', async () => {
  const editor = await openEditor(personaId)
  editor.draft.name = 'Anna'
  await editor.saveAsVersion('Renamed')
  // Index 1 is the older version, made when the name was still 'Ann'. The persona's own name
  // replaces it in both the draft and the stored copy, so the form shows 'Anna' and stays
  // unchanged.
  editor.showVersion(editor.versions[1]!)
  expect([editor.draft.name, (await resolvePersonaVersion(editor.persona!)).unwrap().name, editor.isDirty]).toEqual(['Anna', 'Anna', false])
})

it('has the version written when open chats hear that the persona has changed', async () => {
  const editor = await openEditor(personaId)
  const heard: Promise<string>[] = []
  // With a sync flush the read starts at the very moment the persona changes in the store. A later
  // flush could let a version that is written too late pass unnoticed.
  const stop = watch(() => editor.persona, () => heard.push(textInForce(editor)), { flush: 'sync' })
  editor.draft.systemPrompt.text = 'two'
  await editor.save()
  stop()
  expect(await Promise.all(heard)).toEqual(['two'])
})

it('takes what the composer\'s pickers choose, and keeps it while its page is closed', async () => {
  let editor = await openEditor(personaId)
  await useSplitChoices(formId).choose('toolsetsInfo', { toolsetIds: ['t'] })
  expect(editor.isDirty).toBe(true)
  await leave(editor)
  editor = await openEditor(personaId)
  expect([editor.isDirty, editor.draft.partialToolsetsInfo]).toEqual([true, { toolsetIds: ['t'] }])
  // The seeded persona has no toolsets at all, so an empty list of ids must count as the same as
  // none.
  await useSplitChoices(formId).choose('toolsetsInfo', { toolsetIds: [] })
  expect(editor.isDirty).toBe(false)
})

it('hands what is typed while a new persona is saved to its own page', async () => {
  const created = await openEditor()
  created.draft.name = 'Bob'
  const store = usePersonasStore()
  const { savePersona } = store
  // The wrapper runs after save() has copied the draft but before the persona is stored. The
  // description typed here therefore misses the saved row, which keeps null, and has to turn up as
  // an unsaved change on the new persona's page.
  store.savePersona = (persona) => {
    created.draft.description = 'typed since'
    return savePersona(persona)
  }
  const id = await created.save()
  await leave(created)
  const editor = await openEditor(id)
  expect([editor.persona!.name, editor.persona!.description, editor.draft.description, editor.isDirty]).toEqual(['Bob', null, 'typed since', true])
  // The form for new personas starts blank again, as its unsaved draft was handed over.
  expect((await openEditor()).draft.name).toBe('')
})

it('tells that tags could not be stored, and counts them as unsaved', async () => {
  const toasts = ref<{ description?: string }[]>([])
  provideToasts({ toasts } as never)
  const editor = await openEditor(personaId)
  // The trigger fails only inserts of tag links, so the persona itself is still saved and just the
  // tags are left over.
  await getWorkspaceDb().run(sql`CREATE TRIGGER isFull BEFORE INSERT ON personasToTags BEGIN SELECT RAISE(ABORT, 'disk is full'); END`)
  editor.draft.tags = ['work']
  await editor.save()
  expect([toasts.value, editor.isDirty]).toMatchObject([[{ description: 'Persona saved, but tags could not be saved.' }], true])
  await editor.saveAsVersion('Second')
  expect([toasts.value[0]!.description, editor.isDirty]).toEqual(['Persona saved, but tags could not be saved.', true])
  await getWorkspaceDb().run(sql`DROP TRIGGER isFull`)
  // The stored copy kept the old tags after the failures, so this save still has 'work' to write
  // and then clears the dirty state.
  await editor.save()
  expect(editor.isDirty).toBe(false)
})
