import { mkdtemp, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { openKnowledge } from '#test/desktop/knowledgeClient.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { startBackgroundWatch, stopBackgroundWatch } from './backgroundWatch.ts'

vi.mock('../embedding/generateEmbeddings.ts', () => ({ generateEmbeddings: async (texts: string[]) => texts.map(() => [1, 0]) }))
vi.mock('#ui/core/desktop.ts', async original => ({ ...await original<object>(), isRunningAsApp: true, requireDesktopApi: () => globalThis.desktopApi }))
vi.mock('./composeSchedule.ts', async original => ({ ...await original<object>(), WATCH_COMPOSE_DELAYS: { immediate: 50, manual: null } }))

beforeEach(async () => {
  const world = await startChatWorld()
  return () => world.stop()
})

it('composes a folder again when something in it changes, also while the program did not run', async () => {
  const desktop = openKnowledge()
  const listeners = new Map<string, (event: unknown, payload: unknown) => void>()
  vi.stubGlobal('desktopApi', { sendAndReceive: desktop.call, send: () => {}, on: (channel: string, listener: () => void) => listeners.set(channel, listener), off: (channel: string) => listeners.delete(channel) })
  onTestFinished(() => void vi.unstubAllGlobals())
  const folder = await mkdtemp(join(homedir(), 'watched-'))
  await writeFile(join(folder, 'a.txt'), 'The ferry leaves at nine in the morning.')
  const store = useKnowledgeStackV2Store()
  const { id } = (await store.createQuickKnowledgeStack({ title: 'Ferry' })).unwrap()
  await store.selectKnowledgeStack(id)
  ;(await store.saveKnowledgeStack({ ...store.currentForm!, composeSettings: { embeddingModel: { id: 'e', providerId: 'p' } }, folders: [{ id: 'f', processingStatus: 'pending', name: 'watched', path: folder, watchMode: 'watchCompose' }] })).unwrap()
  ;(await store.composeKnowledgeStackV2ById(id)).unwrap()
  const fileCount = () => store.knowledgeStacksById.get(id)?.vectorInfo?.totalFiles
  expect(fileCount()).toBe(1)

  await writeFile(join(folder, 'b.txt'), 'The crew has two members and a dog.')
  await startBackgroundWatch()
  onTestFinished(stopBackgroundWatch)
  await expect.poll(fileCount).toBe(2)

  await writeFile(join(folder, 'c.txt'), 'The pier lies in the north of the town.')
  listeners.get('knowledgeStackV2:folderChanged')!(undefined, { knowledgeStackId: id, folderId: 'f', filePath: 'c.txt', changeType: 'added' })
  await expect.poll(fileCount).toBe(3)
})
