import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useCrewsStore } from '../library/crewsStore.ts'
import { usePersonasStore } from '../library/personasStore.ts'
import { useActiveCrew } from './activeCrew.ts'
import { useActivePersona } from './activePersona.ts'
import { goOnWithout } from './goOnWithout.ts'

/**
 * Finds the persona and the crew that a split names, and removes what is deleted or has stayed in another
 * workspace; but not when it could merely not be read.
 */
export async function restoreSpeakers(splitId: string): Promise<void> {
  const { chosen } = useSplitChoices(splitId)
  // From now on, both stores are told of deletions.
  useActivePersona(splitId)
  useActiveCrew(splitId)

  const personas = usePersonasStore()
  const crews = useCrewsStore()
  const [hasPersonas, hasCrews] = await Promise.all([
    (chosen.personaInfo || chosen.crewInfo) && personas.loadPersonas(),
    chosen.crewInfo && crews.loadCrews(),
  ])
  const { personaInfo, crewInfo } = chosen
  if (hasPersonas && personaInfo && !personas.personas.some(({ id }) => id === personaInfo.id)) {
    logWarn('The persona of a split no longer exists', { splitId, personaId: personaInfo.id })
    useAppToast().add({ severity: 'warn', summary: t('warning'), detail: t('persona.isGone'), life: 5000 })
    await goOnWithout(splitId, 'personaInfo')
  }
  if (hasCrews && crewInfo && !crews.findCrewById(crewInfo.id))
    await goOnWithout(splitId, 'crewInfo')
}
