import type { MessageNode } from '../../tree/messageNode.ts'
import type { Crew, CrewMember } from './personaAnswers.ts'
import { isUserPrompt } from '../../tree/messageNode.ts'

/** Members that were to answer the last prompt and have not, because the user stopped the round or closed the program. */
export function findMissingAnswers(crew: Crew, lineage: readonly MessageNode[]): CrewMember[] {
  const asked = lineage.findLastIndex(isUserPrompt)
  if (asked < 0)
    return []
  const named = lineage[asked]!.extras?.crewTargetPersonaIds
  const answered = new Set(lineage.slice(asked + 1).map(({ extras }) => extras?.personaContext?.id))
  return crew.personas.filter(({ personaId, shouldRespond }) =>
    !answered.has(personaId) && (named ? named.includes(personaId) : shouldRespond && crew.responseMode === 'auto'),
  )
}
