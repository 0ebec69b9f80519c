import type { SystemPrompt } from '#ui/data/schema/selections.ts'
import { watch } from 'vue'
import { ownSystemPrompt } from '#ui/data/projects/inheritedOptions.ts'
import { useActiveTextConversationSession } from '../../session/activeTextConversationSession.ts'
import { useChatSplitOptions } from '../../split/chatSplitOptions.ts'
import { defineScopedStore } from '../../split/scopedStore.ts'
import { useSplitChoices } from '../../split/splitChoices.ts'
import { mergeSystemPrompts } from './personaSettings.ts'

/** A persona joins its text to the split's system prompt. The split's own comes back when another persona, or none, is chosen, or when it only comments from now on. */
export const usePromptBeforePersona = defineScopedStore((splitId) => {
  const session = useActiveTextConversationSession()
  const options = useChatSplitOptions(splitId)
  const choices = useSplitChoices(splitId)
  const findSplit = () => session.availableSplits.find(({ id }) => id === splitId)
  const remember = (promptBeforePersona?: { text: string, joined: string }) =>
    session.setChatSplitAttributesByKey(splitId, 'extras', { ...findSplit()?.extras, promptBeforePersona })

  /** Takes the persona's text out again; what the user has written beside it stays. */
  function part(): void {
    const before = findSplit()?.extras?.promptBeforePersona
    if (!before)
      return
    // The options may still be loading.
    const text = (options.currentSystemPrompt ?? findSplit()?.systemPrompt)?.text ?? ''
    const own = ownSystemPrompt(text, before)
    if (own !== text)
      options.updateCurrentSystemPrompt(own)
    void remember()
  }
  watch([() => choices.chosen.personaInfo?.id, () => choices.chosen.personaInfo?.isAutoResponder], part)

  return {
    /** Answers the split's own prompt as the persona finds it. */
    ownPromptFor({ text }: SystemPrompt): string {
      if (findSplit()?.extras?.promptBeforePersona?.joined !== text)
        part()
      return options.currentSystemPrompt?.text ?? ''
    },
    join(systemPrompt: SystemPrompt): void {
      const own = options.currentSystemPrompt?.text ?? ''
      const merged = mergeSystemPrompts(own, systemPrompt)
      if (merged === own)
        return
      void remember({ text: findSplit()?.extras?.promptBeforePersona?.text ?? own, joined: systemPrompt.text })
      options.updateCurrentSystemPrompt(merged)
    },
  }
})
