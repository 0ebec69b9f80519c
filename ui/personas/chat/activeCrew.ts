/*
 * Joins the crew id that a split has chosen with the crews and personas lists, for screens and for
 * the next prompt. The store computes the crew anew whenever the choice or a list changes, so it
 * shows what is loaded at that moment. The function loads both lists first, reads the same joined
 * crew and then replaces its personas by their versions in force.
 */
import type { Crew, CrewMember } from '#ui/chat/send/personas/personaAnswers.ts'
import { computed, onScopeDispose } from 'vue'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useCrewsStore } from '../library/crewsStore.ts'
import { inForce } from '../library/personaInForce.ts'
import { usePersonasStore } from '../library/personasStore.ts'
import { goOnWithout } from './goOnWithout.ts'

/** The crew that answers in a split, with those members whose personas exist. */
export const useActiveCrew = defineScopedStore((splitId) => {
  const choices = useSplitChoices(splitId)
  const crews = useCrewsStore()
  const personas = usePersonasStore()
  const crewId = computed(() => choices.chosen.crewInfo?.id)

  onScopeDispose(onDeleted('crew', ids => crewId.value && ids.includes(crewId.value) && goOnWithout(splitId, 'crewInfo')))

  return {
    activeCrew: computed<Crew | null>(() => {
      const crew = crewId.value && crews.findCrewById(crewId.value)
      // A member whose persona is not in the list drops out, while the crew stays: of Ada and Bob,
      // with Bob deleted, Ada's member is left.
      return crew
        ? { ...crew, personas: crew.personas.flatMap((member): CrewMember[] => {
            const persona = personas.personas.find(({ id }) => id === member.personaId)
            return persona ? [{ ...member, persona }] : []
          }) }
        : null
    }),
    setActiveCrew: (crew: { id: string } | null) => choices.choose('crewInfo', crew && { id: crew.id }),
  }
})

/** The crew that answers the next prompt, its personas in their versions in force. */
export async function findActiveCrew(splitId: string): Promise<Crew | null> {
  if (!useSplitChoices(splitId).chosen.crewInfo)
    return null
  // Must come before the crew is read: with an unread list, a chosen crew would look like none, or
  // like one without members.
  if (!(await Promise.all([useCrewsStore().loadCrews(), usePersonasStore().loadPersonas()])).every(Boolean))
    throw new Error(t('crew.loadError'))
  const crew = useActiveCrew(splitId).activeCrew as Crew | null
  return crew && { ...crew, personas: await Promise.all(crew.personas.map(async member => ({ ...member, persona: await inForce(member.persona) }))) }
}
