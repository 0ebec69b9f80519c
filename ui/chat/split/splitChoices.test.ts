/*
 * Runs the choices of splits against a started chat world: how a choice spreads to splits in sync,
 * how deletions and shared files are taken back out, and what a new split begins with. Most steps
 * go through the session, so stored rows and collected requests are checked as well as the stores.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { announceDeletion } from '#ui/core/deletions.ts'
import { fetchConversationTextChatSplitById } from '#ui/data/conversations/chatSplits.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { createConversationTextProject } from '#ui/data/projects/projectRows.ts'
import { useSplitChoices } from './splitChoices.ts'
import { useSplitToolsetsStore } from './splitToolsetsStore.ts'
import { useSplitSync } from './useSplitSync.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
// A new world for each test keeps splits, projects and bus listeners of one test out of the next.
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

it('stores what is chosen for a split and hands it to the splits in sync with it, and to no other', async () => {
  const { session, splitId, split } = await world.openNewChat()
  const follower = (await session.addNewSplit()).id
  const loner = (await session.addNewSplit({ isSyncOn: false })).id
  // Reading also creates the store, and with it the bus and deletion listeners. All four ids are
  // therefore read once before anything changes; a store made later would have missed the
  // messages.
  const chosenIn = (id: string) => useSplitToolsetsStore(id).toolsetsInfo?.toolsetIds
  ;[splitId, follower, loner, 'a form'].forEach(chosenIn)

  useSplitToolsetsStore('a form').updateToolsetsInfo([{ id: 'form' }])
  // Set before the first split chooses, so that a message wrongly taken over would overwrite 'own'
  // and show up below.
  useSplitToolsetsStore(loner).updateToolsetsInfo([{ id: 'own' }])
  useSplitToolsetsStore(splitId).updateToolsetsInfo([{ id: 'web' }, { id: 'mail' }])
  expect([splitId, follower, loner, 'a form'].map(chosenIn)).toEqual([['web', 'mail'], ['web', 'mail'], ['own'], ['form']])

  // The follower's row is read back below, so the conversation is saved before the deletion is
  // announced.
  await session.saveActiveConversation()
  await announceDeletion('toolset', ['mail'])
  // Polled, since the deletion handler writes the row asynchronously. Of web and mail only web is
  // left.
  await vi.waitFor(async () => expect((await fetchConversationTextChatSplitById(follower)).unwrap()).toMatchObject({ toolsetsInfo: { toolsetIds: ['web'] } }))
  expect((await split.collect('Hello')).unwrap().extras.toolsContext?.toolsetsInfo).toEqual({ toolsetIds: ['web'] })
})

it('adds the files of a neighbour to its own, and lets go of them alone', async () => {
  const { session, splitId } = await world.openNewChat()
  const neighbour = (await session.addNewSplit()).id
  const filesOf = (id: string) => useSplitChoices(id).chosen.attachments?.map(file => file.id)
  // Uses load, which tells no neighbour, so 'own' belongs to this split alone.
  await useSplitChoices(neighbour).load('attachments', [{ id: 'own', isSelected: true }])
  // The neighbour finds nothing that follows 'shared' in the sender's order, so it goes to the
  // end, after 'own'.
  await useSplitChoices(splitId).choose('attachments', [{ id: 'shared', isSelected: true }])
  expect(filesOf(neighbour)).toEqual(['own', 'shared'])
  // Only ids that the sender had before and has no longer are detached. That is 'shared' here, so
  // 'own' survives although the sender's list is now empty.
  await useSplitChoices(splitId).choose('attachments', [])
  expect(filesOf(neighbour)).toEqual(['own'])
  useSplitSync(neighbour).isCurrentlySyncing.value = false
})

it('begins with what the project has chosen, unless the conversation brings a choice of its own', async () => {
  const projects = useConversationTextProjectsStore()
  const project = (await createConversationTextProject({ id: 'p', name: 'P', toolsetsInfo: { toolsetIds: ['web'] }, liveContextsInfo: { liveContextIds: ['clock'] }, systemPrompt: { text: 'Be brief.' } })).unwrap()
  await projects.insertConversationTextProjectInProjectTree(project)
  const { session } = await world.openNewChat()
  // The handoff names a toolset, which must win over the project's 'web'. It says nothing of live
  // contexts, so 'clock' still comes from the project.
  session.startTransientConversation({ projectId: 'p', featureChatHandoff: { toolsetId: 'mail' } })
  const split = await world.openSplit(session.availableSplits[0]!.id)
  expect((await split.collect('Hello')).unwrap().extras).toMatchObject({ toolsContext: { toolsetsInfo: { toolsetIds: ['mail'] } }, liveContextsContext: { liveContextsInfo: { liveContextIds: ['clock'] } } })

  // An added split has what was chosen for the first.
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  const added = await session.addNewSplit()
  expect(added).toMatchObject({ systemPrompt: { text: 'Be brief.' }, toolsetsInfo: { toolsetIds: ['mail'] }, liveContextsInfo: { liveContextIds: ['clock'] } })
})
