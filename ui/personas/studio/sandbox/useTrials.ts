import type { PersonaDraft } from '../assistants/personaDraft.ts'
import type { Trial } from './trial.ts'
import { storeToRefs } from 'pinia'
import { computed, onScopeDispose, ref, watch } from 'vue'
import { cleanupSplitState } from '#ui/chat/session/splitState.ts'
import { generateId } from '#ui/core/generateId.ts'
import { copyRecord } from '#ui/core/json.ts'
import { useStudioModelStore } from '../studioModelStore.ts'
import { useTrial } from './trial.ts'

/** What trial chats that go together have in common. The prompt is what one compares. */
const SHARED = [
  'partialModelInfo',
  'partialRTDInfo',
  'partialSelectableAttachments',
  'partialToolsetsInfo',
  'partialKnowledgeStacksInfo',
  'partialLiveContextsInfo',
  'contextShieldInfo',
] as const

function sharedOf({ persona }: Trial): Partial<PersonaDraft> {
  return {
    ...Object.fromEntries(SHARED.map(field => [field, copyRecord(persona[field])])),
    extras: { attachmentsStudioDynamicSelection: copyRecord(persona.extras?.attachmentsStudioDynamicSelection) },
  }
}

/** The trial chats of a sandbox. They end with it. */
export function useTrials() {
  const ids = ref<string[]>([])
  const trials = computed(() => ids.value.map(useTrial))
  const isSynced = ref(true)
  /** For personas without a model of their own. */
  const { model } = storeToRefs(useStudioModelStore())

  watch(() => trials.value.map(trial => JSON.stringify(sharedOf(trial))), (now, before) => {
    const changed = now.length === before.length && isSynced.value ? now.findIndex((settings, index) => settings !== before[index]) : -1
    if (changed >= 0)
      trials.value.forEach((trial, index) => now[index] !== now[changed] && trial.follow(sharedOf(trials.value[changed]!)))
  })

  const end = (id: string) => cleanupSplitState({ chatSplitId: id })
  onScopeDispose(() => ids.value.forEach(end))

  const canAnswer = ({ persona }: Trial) => Boolean(persona.partialModelInfo ?? model.value)

  return {
    ids,
    trials,
    isSynced,
    model,
    add(content: PersonaDraft, sourceId: string): void {
      const id = generateId()
      useTrial(id).take(content, sourceId)
      ids.value.push(id)
    },
    remove(id: string): void {
      ids.value = ids.value.filter(other => other !== id)
      end(id)
    },
    /** Answers whether any of the personas can reply. */
    send(prompt: string, targets: readonly Trial[]): boolean {
      const ready = targets.filter(canAnswer)
      // All have the prompt before the first one answers.
      const turns = ready.map(trial => trial.begin(prompt, model.value))
      const searchCount = ready.filter(({ persona }) => persona.partialRTDInfo?.isEnabled).length
      // One after the other, because search engines refuse several searches at once.
      if (searchCount > 1)
        void turns.reduce((previous, turn) => previous.then(turn), Promise.resolve())
      else
        turns.forEach(turn => void turn())
      return ready.length > 0
    },
  }
}
