import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { PersonaRow } from '#ui/data/schema/schema.ts'
import type { PersonaDraft } from '../assistants/personaDraft.ts'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { cleanupSplitState } from '#ui/chat/session/splitState.ts'
import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { generateId } from '#ui/core/generateId.ts'
import { copyRecord, isSameContent } from '#ui/core/json.ts'
import { deleteLiveContextResults } from '#ui/data/tools/liveContexts.ts'
import { takeDefaultUserPersona } from '../../users/chat/splitUserPersona.ts'
import { emptyPersona } from '../assistants/personaDraft.ts'
import { usePickedContext } from '../assistants/pickedContext.ts'
import { answerTrial } from './answerTrial.ts'

/** Where the content that is tried comes from: what is written in the editor, or a saved version. */
export const DRAFT_SOURCE = 'draft'

/** One trial chat: a persona that can be changed while it is tried, and what was said with it. It exists in memory only. */
export const useTrial = defineScopedStore((trialId) => {
  /** The pickers choose for the persona, so the chat itself has an id of its own, under which nothing is chosen. */
  const chatId = `${trialId}-chat`
  const persona = ref<PersonaDraft>(emptyPersona())
  const source = shallowRef<PersonaDraft>(emptyPersona())
  const sourceId = ref(DRAFT_SOURCE)
  const messages = ref<MessageNode[]>([])
  const running = shallowRef<AbortController>()
  const write = usePickedContext(trialId, persona)
  const isReady = takeDefaultUserPersona(chatId)
  const turns = new Set<Promise<void>>()

  const message = (role: string): MessageNode => ({ ...useMessageTree(chatId).getSystemMessageNode({}), id: generateId(), role, content: [] })
  const stop = (): void => running.value?.abort()
  onScopeDispose(async () => {
    stop()
    cleanupSplitState({ chatSplitId: chatId })
    // A stopped turn may still store live contexts that it has fetched.
    await Promise.allSettled(turns)
    await deleteLiveContextResults(messages.value.flatMap(({ liveContextResultsIds }) => liveContextResultsIds ?? []))
  })

  return {
    chatId,
    persona,
    messages,
    sourceId,
    isRunning: computed(() => running.value !== undefined),
    /** Whether the persona was changed in this trial and not saved. */
    isTuned: computed(() => !isSameContent(persona.value, source.value)),
    stop,
    take(content: PersonaDraft, id: string): void {
      sourceId.value = id
      source.value = copyRecord(content)
      write(content)
    },
    /** Takes over settings that were changed in another trial, and keeps the rest. */
    follow: (settings: Partial<PersonaDraft>): void => write({ ...persona.value, ...settings, extras: { ...persona.value.extras, ...settings.extras } }),
    /** What is saved now needs no further saving. */
    keep: (): void => void (source.value = copyRecord(persona.value)),

    /** Writes the prompt down at once, in place of a reply that is still coming. Answers what lets the persona reply. */
    begin(prompt: string, model: ModelInfo | null): () => Promise<void> {
      stop()
      const own = running.value = new AbortController()
      const earlier = [...messages.value]
      messages.value.push({ ...message(USER_ROLE), content: [{ type: 'text', text: prompt }] }, { ...message(ASSISTANT_ROLE), extras: { isStreaming: true } })
      const [question, reply] = [messages.value.at(-2)!, messages.value.at(-1)!]
      const spoken = { id: trialId, ...copyRecord(persona.value) } as unknown as PersonaRow
      async function answer(): Promise<void> {
        await isReady
        // The sandbox's model answers for a persona without a model of its own, as in a chat.
        await useLanguageModelInfoStore(chatId).loadLanguageModelInfo(model)
        await answerTrial({ chatId, persona: spoken, earlier, question, reply, signal: own.signal })
        if (running.value === own)
          running.value = undefined
      }
      return () => {
        const turn = answer()
        turns.add(turn)
        return turn
      }
    },
  }
})

export type Trial = ReturnType<typeof useTrial>
