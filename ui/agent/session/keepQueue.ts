import type { Ref } from 'vue'
import type { AgentModeQueuedPrompt } from './agentModeMembers.ts'
import { watch } from 'vue'
import { promptDraftKey } from '#ui/chat/split/useStoredPrompt.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { filesOf, selectFiles } from '../composer/returnPrompts.ts'

const join = (texts: readonly (string | undefined)[]) => texts.filter(text => text?.trim()).join('\n\n') || undefined

/** Prompts that wait outlive the page: on the next one they stand in the composer, before what was being written, and their files are chosen. */
export function keepQueue(splitId: string, queue: Ref<AgentModeQueuedPrompt[]>): void {
  const kept = useDraft(() => `queue:${splitId}`)
  if (kept.value) {
    const written = useDraft(() => promptDraftKey(splitId))
    written.value = join([kept.value, written.value])
    kept.value = undefined
  }
  const keptFiles = useDraft(() => `queueFiles:${splitId}`)
  void selectFiles(splitId, keptFiles.value?.split(' ') ?? [])
  keptFiles.value = undefined
  watch(queue, (prompts) => {
    kept.value = join(prompts.map(({ prompt }) => prompt))
    keptFiles.value = filesOf(prompts).join(' ') || undefined
  }, { deep: true, flush: 'sync' })
}
