/*
 * Builds a chat without a screen for tests: browser globals are stubbed where they are missing, a
 * test database and real stores are opened, and a local provider answers over HTTP. startChatWorld
 * returns helpers that open splits, wait for states of a reply and read back what the provider was
 * asked. The helpers share one session, one model registry and one provider, so their requests add
 * up over the life of the world. A test has to call stop at the end, which also checks the splits
 * it has used.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, vi } from 'vitest'
import { watch } from 'vue'
import { chat } from '#ui/chat/room.ts'
import { useSplit } from '#ui/chat/send/split.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { hasLostStores } from '#ui/chat/session/splitState.ts'
import { useChatSplitOptions } from '#ui/chat/split/chatSplitOptions.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { writeDrafts } from '#ui/core/typing/drafts.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { openTestWorkspaceDb } from './testWorkspaceDb.ts'
import { startOpenAICompatible } from './world/openaiCompatible.ts'

const MODELS = { 'm-ok': {}, 'm-tool': { tools: true }, 'm-reason': { thinking: true }, 'm-slow': {}, 'm-error': {}, 'm-empty': {}, 'm-small': {}, 'm-image': { image: true }, 'm-image-slow': { image: true } }

type Split = ReturnType<typeof useSplit>['sending']

/** Everything that a chat needs but a screen: a fresh database, the stores, and a provider that answers by model id. */
export async function startChatWorld() {
  for (const level of ['debug', 'info', 'warn'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  // Drafts stay in memory.
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
  // Without a DOM, a bare EventTarget lets code add and remove listeners on window; an existing
  // window is left alone.
  if (!globalThis.window)
    vi.stubGlobal('window', new EventTarget())
  if (!globalThis.document)
    vi.stubGlobal('document', { getElementById: () => null })
  const provider = await startOpenAICompatible()
  const closeRoom = openRoomForTest(chat)
  await openTestWorkspaceDb()
  // Stores are looked up in the active Pinia, so a new one is set before the first store is used,
  // and no state comes over from an earlier world.
  setActivePinia(createPinia())
  await useWorkspacesStore().ensureLoaded()
  await useConversationTextProjectsStore().ensureLoaded()
  const registry = useLanguageModelsRegistryStore()
  // Every model can do text and streaming, and its entry adds to that: m-tool ends up with text,
  // streaming and tools.
  const models = Object.entries(MODELS).map(([id, purpose]) => ({ id, label: id, purpose: { text: true, streaming: true, ...purpose } }))
  const added = await registry.addNewLanguageModelsProvider({ name: 'Test', providerId: 'openaiCompatible', credentials: { apiKey: 'key' }, models, extras: { inferenceEndpoint: `${provider.address}/v1` } }, {})
  added.unwrap()

  // A title request is known only by this phrase in one of its messages, so a test's own prompt
  // must not contain it, or chatRequests would leave it out.
  const isTitleRequest = (body: { messages: { content: string }[] }) => body.messages.some(({ content }) => content.includes('one-line title'))
  // Filters the provider's list anew on each call, so the result includes requests made since the
  // last one.
  const requests = () => provider.requests.filter(({ path }) => path.includes('/chat/completions')).map(({ body }) => body)

  const session = useActiveTextConversationSession()
  const splitIds = new Set<string>()
  // With the sync flush each change is seen at once; a batched watcher could miss a split that
  // comes and goes within one tick. The set keeps each id once, and stop checks them all.
  const stopNoting = watch(() => session.availableSplits.map(({ id }) => id), ids => ids.forEach(id => splitIds.add(id)), { immediate: true, flush: 'sync' })

  // Initializes the split before choosing its model, and takes the model from the first available
  // provider, so that must be the one added above.
  async function openSplit(splitId: string, modelId: keyof typeof MODELS = 'm-ok'): Promise<Split> {
    const split = useSplit(splitId).sending
    await split.initializeChatSplit('test')
    const model = registry.availableLanguageModelInferenceProviders[0]!.models.find(({ id }) => id === modelId)!
    await useChatSplitOptions(splitId).updateLanguageModel(model)
    return split
  }

  async function openNewChat(modelId?: keyof typeof MODELS) {
    // Replaces the session's conversation with a transient one, whose first split is then opened.
    session.startTransientConversation({})
    const splitId = session.availableSplits[0]!.id
    return { session, splitId, split: await openSplit(splitId, modelId) }
  }

  return {
    async stop() {
      closeRoom()
      await provider.stop()
      // Writes the drafts now: a timer would do so only once the storage is gone.
      writeDrafts()
      // The watcher ends before the check, which then covers the ids of all splits seen, including
      // those closed long ago.
      stopNoting()
      expect([...splitIds].filter(hasLostStores)).toEqual([])
    },
    /** What the model was asked, without the requests for a title. */
    chatRequests: () => requests().filter(body => !isTitleRequest(body)),
    titleRequests: () => requests().filter(isTitleRequest),
    pictureRequests: () => provider.requests.filter(({ path }) => path.includes('/images/')).map(({ body }) => body),
    openNewChat,
    openSplit,
    // waitFor tries again for as long as the callback throws, here every 20 ms for up to ten
    // seconds.
    untilIdle: (split: Split) => vi.waitFor(() => {
      if (split.isBusy)
        throw new Error('The split is still busy')
    }, { timeout: 10_000, interval: 20 }),
    /** A reply that is stopped before its first words leaves no trace in the next request. */
    untilFirstWords: (split: Split) => vi.waitFor(() => {
      if (!split.isStreaming || !getMessageContentText(split.leafNode!.content))
        throw new Error('The reply has no words yet')
    }, { interval: 20 }),
  }
}
