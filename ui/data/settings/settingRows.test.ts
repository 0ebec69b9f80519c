/*
 * Checks that a setting of the whole device outlives a reset and a change of workspace, while a
 * workspace's own setting does not.
 */
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { useSettingsStore } from './settingsStore.ts'

let ofDevice: WorkspaceDatabase
// The mock reads ofDevice only when getMasterWorkspaceDb is called, so the test can assign it
// later.
vi.mock('../database/workspaceDb.ts', async importOriginal => ({ ...await importOriginal<object>(), getMasterWorkspaceDb: () => ofDevice }))

async function openWorkspace() {
  await openTestWorkspaceDb()
  // A new Pinia gives a new store; otherwise fields in memory would hide what the database holds.
  setActivePinia(createPinia())
  const settings = useSettingsStore()
  await settings.ensureLoaded()
  return settings
}

it('remembers the last backup in every workspace, and after a reset', async () => {
  ofDevice = await openTestWorkspaceDb()
  const details = { backupInterval: 5, hasBeenBackedUpOnce: true, lastActionTimeStamp: 1 }
  const settings = await openWorkspace()
  await settings.saveDataBackupDetails(details)
  await settings.saveCompactMode(true)
  await settings.resetAllSettings()
  expect(settings.dataBackupDetails).toEqual(details)

  // Saved in the first workspace only, so the next one must show the default, false.
  await settings.saveCompactMode(true)
  expect(await openWorkspace()).toMatchObject({ dataBackupDetails: details, isCompactMode: false })
})
