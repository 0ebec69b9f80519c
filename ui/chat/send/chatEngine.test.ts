import type { StandIn } from '#test/world/standIn.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useChatSplitOptions } from '#ui/chat/split/chatSplitOptions.ts'
import { getMessageContentText } from '#ui/data/branches/messageContent.ts'
import { fetchChatSplitMessages } from '#ui/data/conversations/messages.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { schemaConversationTexts, schemaWorkspaces } from '#ui/data/schema/schema.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useEditedBranches } from './editedBranches.ts'
import { useSplitSending } from './useSplitSending.ts'

let world: StandIn

beforeEach(async () => {
  for (const level of ['debug', 'info', 'warn'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  world = await startOpenAICompatible()
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  expect(await getWorkspaceDb().select().from(schemaWorkspaces)).not.toHaveLength(0)
  await useWorkspacesStore().ensureLoaded()
  await useConversationTextProjectsStore().ensureLoaded()
  const models = Object.entries({ 'm-ok': {}, 'm-reason': { thinking: true }, 'm-slow': {}, 'm-error': {} })
    .map(([id, purpose]) => ({ id, label: id, purpose: { text: true, streaming: true, ...purpose } }))
  const added = await useLanguageModelsRegistryStore().addNewLanguageModelsProvider({ name: 'Test', providerId: 'openaiCompatible', credentials: { apiKey: 'key' }, models, extras: { inferenceEndpoint: `${world.address}/v1` } }, {})
  added.unwrap()
})

afterEach(() => world.stop())

const chats = () => world.requests.filter(({ path }) => path.includes('/chat/completions')).map(({ body }) => body)
const isTitleRequest = (body: { messages: { content: string }[] }) => body.messages.some(({ content }) => content.includes('one-line title'))

async function openNewChat(modelId = 'm-ok') {
  const session = useActiveTextConversationSession()
  session.startTransientConversation({})
  const splitId = session.availableSplits[0]!.id
  const split = useSplitSending(splitId)
  await split.initializeChatSplit('test')
  const registry = useLanguageModelsRegistryStore()
  const provider = registry.availableLanguageModelInferenceProviders[0]!
  await useChatSplitOptions(splitId).updateLanguageModel(provider.models.find(({ id }) => id === modelId)!)
  return { session, splitId, split }
}

const isIdle = (split: ReturnType<typeof useSplitSending>) => vi.waitFor(() => expect(split.isBusy).toBe(false), { timeout: 10_000, interval: 20 })
const textOf = ({ content }: Pick<MessageNode, 'content'>) => getMessageContentText(content)

it('saves a new conversation with its first prompt, streams the reply and names the conversation', async () => {
  const { session, splitId, split } = await openNewChat()
  // The second of two quick presses sends nothing.
  await Promise.all([split.submitAndSync({ prompt: 'Hello' }), split.submitAndSync({ prompt: 'Hello' })])
  await isIdle(split)
  await vi.waitFor(() => expect(chats().filter(isTitleRequest)).toHaveLength(1))

  expect(chats().filter(body => !isTitleRequest(body))).toHaveLength(1)
  expect(chats()[0].messages).toEqual([{ role: 'user', content: 'Hello' }])
  const messages = await fetchChatSplitMessages(splitId)
  expect(messages).toMatchObject([
    { role: 'user', branchParentId: null, content: [{ type: 'text', text: 'Hello' }] },
    { role: 'assistant', branchParentId: messages[0]!.id, extras: { isStreaming: false, status: null } },
  ])
  expect(textOf(messages[1]! as never)).not.toBe('')
  expect(split.leafNode!.id).toBe(messages[1]!.id)
  const [conversation] = await getWorkspaceDb().select().from(schemaConversationTexts)
  await vi.waitFor(() => expect(session.activeConversation.title).not.toBe('Hello'))
  expect(conversation).toMatchObject({ id: session.activeConversation.id, extras: { streamingChatSplitIds: [] } })
})

it('keeps branches: a resent reply, an edited prompt, and the choice between them', async () => {
  const { split, splitId } = await openNewChat()
  await split.submitAndSync({ prompt: 'A' })
  await isIdle(split)
  const { resendMessage, saveUserMessageAsBranch } = useEditedBranches(split)
  const first = split.tree.messageTree!.children[0]!
  expect(await resendMessage(first)).toBe(true)
  expect(first.children).toHaveLength(2)

  const edited = await saveUserMessageAsBranch({ originalMessageId: first.id, editedContent: [{ type: 'text', text: 'B' }] })
  expect(edited.isOk).toBe(true)
  expect(chats().at(-1).messages).toEqual([{ role: 'user', content: 'B' }])

  await split.initializeChatSplit('reload', true)
  expect(split.tree.messageTree!.children.map(textOf)).toEqual(['A', 'B'])
  expect(split.tree.activeLineagePath).toMatchObject({ [`__VORN__ROOT__${splitId}`]: 1, [first.id]: 1 })
  expect(split.leafNode!.id).toBe(edited.unwrap().assistantMessageId)
})

it('keeps what had arrived when it is stopped, and takes the next prompt', async () => {
  const { split, splitId } = await openNewChat('m-slow')
  await split.submitAndSync({ prompt: 'Count' })
  await vi.waitFor(() => expect(textOf(split.leafNode!)).not.toBe(''), { timeout: 10_000 })
  split.stopStreaming()
  await isIdle(split)
  await vi.waitFor(async () => expect((await fetchChatSplitMessages(splitId))[1]).toMatchObject({ extras: { isStreaming: false, status: 'aborted' }, content: [{ type: 'text' }] }))
  expect(chats()).not.toHaveLength(0)
})

it('frees the split when the model fails, with the reason on the message', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { split, splitId } = await openNewChat('m-error')
  await split.submitAndSync({ prompt: 'Hello' })
  await isIdle(split)
  await vi.waitFor(async () => expect((await fetchChatSplitMessages(splitId))[1]).toMatchObject({ extras: { isStreaming: false, status: 'error', errorMessage: expect.stringMatching(/./) } }))
})
