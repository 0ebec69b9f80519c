// @vitest-environment happy-dom
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { useUserPersonasStore } from '../userPersonasStore.ts'
import { useUserPersonaEditor } from './useUserPersonaEditor.ts'

// The store works on an open database and an active Pinia, so both are made anew before a test,
// the database first. The localStorage stub answers null to a reading and drops what is written.
beforeEach(async () => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})

it('keeps what was typed when its version is deleted, and shows one without versions as it is', async () => {
  const store = useUserPersonasStore()
  const mara = (await store.addUserPersona({ name: 'Mara', description: 'Writes', avatarImageDataUrl: null, avatarIconName: null, memories: [] })).unwrap()
  const open = () => useUserPersonaEditor({ userPersonaId: mara.id, onCreated: () => {} })
  const editor = open()
  await editor.load()
  await editor.save(true)
  editor.form.value.name = 'Typed'
  await editor.deleteVersion(editor.versionId.value!)
  // The editor falls back to the version in force, but the typed name stays in the form.
  expect([editor.versionId.value, editor.form.value.name]).toEqual([mara.activeVersionId, 'Typed'])
  editor.discard()

  // This leaves Mara without versions, so the form has to take its values from the persona itself.
  await store.deleteVersion(mara.activeVersionId!)
  const again = open()
  await again.load()
  expect(again.form.value).toMatchObject({ name: 'Mara', description: 'Writes' })
})
