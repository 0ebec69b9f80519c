// @vitest-environment happy-dom
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { Result } from '#ui/core/result.ts'
import { useCrewsStore } from '../../library/crewsStore.ts'
import { usePersonasStore } from '../../library/personasStore.ts'
import { useCrewEditor } from './useCrewEditor.ts'

// The stubbed localStorage answers null to every read, so a draft that comes back was kept
// elsewhere. A new Pinia keeps store state from passing between tests.
beforeEach(async () => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})

/**
 * The editor lives in an effect scope of its own, so leave stops its watchers as closing the page
 * would.
 */
async function openEditor(crewId: string) {
  const scope = effectScope()
  const editor = scope.run(() => useCrewEditor(crewId))!
  await editor.load()
  return { editor, leave: () => scope.stop() }
}

it('restores only what was typed: a member who joined in a chat meanwhile stays', async () => {
  const personas = usePersonasStore()
  const ids = await Promise.all(['Ada', 'Bo'].map(async name => (await personas.savePersona({ name, systemPrompt: { text: name } })).unwrap().id))
  const crews = useCrewsStore()
  const { id } = (await crews.createCrew({ name: 'Crew', personaIds: [ids[0]!] })).unwrap()
  const first = await openEditor(id)
  first.editor.draft.value.description = 'They check texts'
  // The watcher that keeps the draft runs a tick later. Stopping the scope before that would lose
  // the description.
  await nextTick()
  first.leave()
  // The kept draft lists only Ada, the same as in its before, so the next load takes the members
  // from the store.
  await Result.orThrow(crews.addPersonaToCrew(id, ids[1]!))

  const { editor } = await openEditor(id)
  expect(editor.isDirty.value).toBe(true)
  await editor.save()
  expect(crews.findCrewById(id)).toMatchObject({ description: 'They check texts', personas: [{ personaId: ids[0] }, { personaId: ids[1] }] })
})
