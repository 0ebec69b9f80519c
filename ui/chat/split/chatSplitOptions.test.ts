import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { startStandIn } from '#test/world/standIn.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { useChatSplitOptions } from './chatSplitOptions.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeAll(async () => void (world = await startChatWorld()))
afterAll(() => world.stop())

it('takes no files along from a project out of which its own was moved, also in a new conversation', async () => {
  const projects = useConversationTextProjectsStore()
  const parent = (await projects.saveConversationTextProject({ name: 'Parent', attachments: [{ id: 'a' }] })).unwrap()
  const { id: projectId } = (await projects.saveConversationTextProject({ name: 'Child', projectParentId: parent.id })).unwrap()
  const session = useActiveTextConversationSession()
  session.startTransientConversation({ projectId })
  const options = useChatSplitOptions(session.availableSplits[0]!.id)
  await options.loadChatSplit({ projectId })
  expect(options.currentProjectAttachments).toEqual([{ id: 'a' }])
  await projects.promoteProjectToRoot(projectId)
  await vi.waitFor(() => expect(options.currentProjectAttachments).toEqual([]))
})

it('does not ask a server without an answer for models again and again', async () => {
  const server = await startStandIn((_, response) => response.writeHead(500).end())
  onTestFinished(() => server.stop())
  const workspaces = useWorkspacesStore()
  vi.spyOn(workspaces, 'captureWorkspaceDbContext').mockReturnValue({ workspaceId: 'default' } as never)
  vi.spyOn(workspaces, 'isWorkspaceDbContextCurrent').mockReturnValue(true)
  const registry = useLanguageModelsRegistryStore()
  await registry.removeModelsProvider(registry.savedLanguageModelsProviders[0]!.id)
  await registry.addNewLanguageModelsProvider({ name: 'Silent', providerId: 'ollamaRemote', extras: { inferenceEndpoint: server.address } }, {})
  const session = useActiveTextConversationSession()
  session.startTransientConversation({})
  await useChatSplitOptions(session.availableSplits[0]!.id).loadChatSplit({})
  await registry.loadLanguageModels()
  const asked = server.requests.length
  await wait(500)
  expect(server.requests.length - asked).toBeLessThan(10)
})
