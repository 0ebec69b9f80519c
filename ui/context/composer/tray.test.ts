/*
 * Puts a page that is held back and a page that fails into one new chat and checks that the tray
 * lists them in the order they were added, whichever is ready first. The web reader is steered by
 * the test: a promise holds the slow page, and a flag makes the other one fail until it is
 * cleared.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { itemsUnderWay } from '../store/itemsUnderWay.ts'
import { useSplitAttachmentsStore } from '../store/splitAttachmentsStore.ts'
import { trayItemsOf } from './trayItems.ts'

vi.mock('#ui/data/files/workspaceFiles.ts', async () => (await import('#test/testWorkspaceFiles.ts')).workspaceFiles)

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => {
  world = await startChatWorld()
})
afterEach(() => world.stop())

it('shows what was added in its order, whatever is ready first, and takes up again what has failed', async () => {
  const [slow, flaky] = ['https://a.org/slow', 'https://a.org/flaky']
  const isSlowReady = Promise.withResolvers<void>()
  let isFlakyDown = true
  const closeRoom = openRoomForTest({ webReaders: [{
    id: 'test',
    order: 1,
    kinds: ['webpage'],
    isReady: () => true,
    async readPage(url) {
      if (url === slow)
        await isSlowReady.promise
      else if (isFlakyDown)
        throw new Error('It is down')
      return { code: 200, status: 200, data: { title: `Page ${url}`, description: '', url, content: 'Text', links: {} } }
    },
  }] })
  const { splitId } = await world.openNewChat()
  const { attachmentsStore } = useSplitAttachmentsStore(splitId)
  const shown = () => trayItemsOf(attachmentsStore).map(({ name, state }) => [name, state])

  // Neither call is awaited: the first cannot end before the slow page is released further down.
  void attachmentsStore.attachLinks([slow])
  void attachmentsStore.attachLinks([flaky])
  await vi.waitFor(() => expect(shown()).toEqual([[slow, 'reading'], [flaky, 'failed']]))
  expect([...itemsUnderWay]).toMatchObject([{ name: slow }])
  isFlakyDown = false
  // The flag has to be cleared before this, as the reader checks it anew at each call. The item
  // keeps its second place through failure and retry.
  trayItemsOf(attachmentsStore)[1]!.retry!()
  await vi.waitFor(() => expect(shown()).toEqual([[slow, 'reading'], [`Page ${flaky}`, 'ready']]))
  isSlowReady.resolve()
  await vi.waitFor(() => expect(shown()).toEqual([[`Page ${slow}`, 'ready'], [`Page ${flaky}`, 'ready']]))
  await vi.waitFor(() => expect([...itemsUnderWay]).toEqual([]))
  closeRoom()
})
