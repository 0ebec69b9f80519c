/*
 * Checks how a split comes by its attachments: through dynamic folders that its project hands
 * down, and through a trip to the library page and back. Both tests run against a chat world that
 * is started anew for each and stopped after it, so rows and open splits do not carry over. The
 * first drives the dynamic selection directly, while the second needs a router, because choosing
 * in the library is also a matter of which page is open.
 */
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { startChatWorld } from '#test/chatWorld.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { saveAttachmentsStudioFolder } from '#ui/data/attachments/attachmentFolders.ts'
import { saveAttachments } from '#ui/data/attachments/attachments.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { createConversationTextProject } from '#ui/data/projects/projectRows.ts'
import { useShellNavigation } from '#ui/kit/studio/useShellNavigation.ts'
import { useSplitAttachmentsStore } from '../store/splitAttachmentsStore.ts'
import { isChoosingFor } from './choosing.ts'
import { useDynamicSelection } from './dynamicSelection.ts'
import { useLibraryChoice } from './libraryChoice.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => {
  world = await startChatWorld()
})
afterEach(() => world.stop())

/**
 * The id doubles as name and file id, so the expectations can tell rows apart by id alone.
 */
const store = async (id: string, type: AttachmentRow['type']) => (await saveAttachments([{ id, type, name: id, fileId: id }])).unwrap()[0]!

it('takes the folders of the project until the split has a choice of its own, and none that are gone', async () => {
  const folder = (await saveAttachmentsStudioFolder({ name: 'Ingest' })).unwrap()
  const projects = useConversationTextProjectsStore()
  // One folder exists and the other id has no row, so the selection below may hold only the first.
  const project = (await createConversationTextProject({ id: 'p', name: 'P', extras: { attachmentsStudioDynamicSelection: { includeAllAttachments: false, folderIds: [folder.id, 'deleted'] } } })).unwrap()
  await projects.insertConversationTextProjectInProjectTree(project)
  const session = useActiveTextConversationSession()
  session.startTransientConversation({ projectId: 'p' })
  const id = session.availableSplits[0]!.id
  await world.openSplit(id)

  const dynamic = useDynamicSelection(id)
  // The project's folders arrive some time after the split is opened, hence the wait.
  await vi.waitFor(() => expect(dynamic.selection.folderIds).toEqual([folder.id]))
  await dynamic.choose({ includeAllAttachments: false, folderIds: [] })
  expect(dynamic.isActive).toBe(false)
  // An empty choice is still a choice: the flag in the split's extras tells it from a split that
  // has not chosen yet and follows its project.
  expect(session.availableSplits[0]!.extras).toMatchObject({ attachmentsStudioDynamicSelectionOverridesProject: true })

  await dynamic.choose({ includeAllAttachments: true, folderIds: [] })
  expect(dynamic.isActive).toBe(true)
  session.startTransientConversation({ isAgentMode: true })
  // In agent mode the same choice that was active a moment ago leaves the selection inactive.
  const agent = useDynamicSelection(session.availableSplits[0]!.id)
  await agent.choose({ includeAllAttachments: true, folderIds: [] })
  expect(agent.isActive).toBe(false)
})

it('brings back from the library what was chosen, beside the kinds that were not offered', async () => {
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:page(.*)', component: {} }] })
  // Runs the composable inside an app that has the router installed, so that it can be used
  // without mounting a component.
  const library = createApp({}).use(router).runWithContext(useLibraryChoice)
  // Reports each route change to the shell navigation by hand, as no shell is mounted here.
  router.afterEach((to, from) => useShellNavigation().trackNavigation(from.path, to.path))
  await router.push('/c/t/talk')
  const { splitId } = await world.openNewChat()
  const { attachmentsStore } = useSplitAttachmentsStore(splitId)
  const picture = await store('picture', 'image')
  const [old, chosen] = [await store('old', 'document'), await store('new', 'document')]
  // Without a list of kinds this replaces the whole choice, so the split starts with exactly these
  // two.
  await attachmentsStore.updateAttachments([picture, old])

  await library.begin(splitId, ['document'])
  // The picture is missing from the selected ids because only documents are offered.
  expect(library.choice.value).toEqual({ ownerId: splitId, types: ['document'], selectedIds: ['old'] })
  expect(isChoosingFor(splitId)).toBe(true)
  await library.finish([chosen])
  // "old" was offered and not picked, so it goes; "picture" was not offered, so it stays, ahead of
  // the new choice.
  expect(attachmentsStore.all.map(({ id }) => id)).toEqual(['picture', 'new'])
  expect(router.currentRoute.value.path).toBe('/c/t/talk')
  expect(isChoosingFor(splitId)).toBe(false)

  await library.begin(splitId, ['image'])
  // Going to another page instead of finishing ends the choice.
  await router.push('/settings')
  expect(library.choice.value).toBeUndefined()
})
