/*
 * Resolves the persona id that a split has chosen into the persona that speaks there. The store
 * follows the choice and the personas list for screens, and lets go of the choice when the persona
 * is deleted; the function resolves it once, for a prompt. Both take the version in force and lay
 * the split's settings over it by the same rule.
 */
import type { SplitPersona } from '#ui/chat/send/personas/personaAnswers.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { PersonaRow } from '#ui/data/schema/schema.ts'
import type { PersonaInfo } from '#ui/data/schema/selections.ts'
import { computedAsync } from '@vueuse/core'
import { computed, onScopeDispose } from 'vue'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { findPersonaInForce, inForce } from '../library/personaInForce.ts'
import { usePersonasStore } from '../library/personasStore.ts'
import { goOnWithout } from './goOnWithout.ts'

/** The persona with the split's own settings over it. A `contextMessagesCount` of 0 stands for all messages. */
function asSplitHasIt(persona: PersonaRow, { contextMessagesCount, isAutoResponder, modelInfoOverride }: PersonaInfo): SplitPersona {
  // Only null and undefined fall through to the persona's value, so a split can set 0 or false:
  // its 0 wins over a persona's 4, and its false over a persona that responds by itself.
  return {
    ...persona,
    extras: { ...persona.extras, contextMessagesCount: contextMessagesCount ?? persona.extras?.contextMessagesCount },
    isAutoResponder: isAutoResponder ?? persona.extras?.autoResponder === true,
    modelInfoOverride: modelInfoOverride as ModelInfo | null | undefined,
  }
}

/** The persona that speaks in a split. */
export const useActivePersona = defineScopedStore((splitId) => {
  const choices = useSplitChoices(splitId)
  const store = usePersonasStore()
  const info = computed(() => choices.chosen.personaInfo)
  const row = computed(() => store.personas.find(({ id }) => id === info.value?.id))

  onScopeDispose(onDeleted('persona', ids => info.value && ids.includes(info.value.id) && goOnWithout(splitId, 'personaInfo')))

  return {
    /** Follows every change of the persona; for screens. */
    activePersona: computedAsync(async () => {
      // The choice and the row are both read before the await, since computedAsync does not track
      // what is read after it.
      const chosen = info.value
      return row.value && chosen ? asSplitHasIt(await inForce(row.value), chosen) : null
    }, null),
    setActivePersona: (persona: { id: string } | null) => choices.choose('personaInfo', persona && { id: persona.id }),
    /** Changes the persona's settings for this split alone. */
    change: (changes: Partial<PersonaInfo>) => info.value && choices.choose('personaInfo', { ...info.value, ...changes }),
  }
})

/** The persona that answers the next prompt. */
export async function findActivePersona(splitId: string): Promise<SplitPersona | null> {
  // Taken once, so that the settings belong to the persona looked up, even if the split chooses
  // another during the await.
  const { personaInfo } = useSplitChoices(splitId).chosen
  const persona = personaInfo && await findPersonaInForce(personaInfo.id)
  return persona ? asSplitHasIt(persona, personaInfo) : null
}
