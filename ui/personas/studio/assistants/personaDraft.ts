/*
 * Brings stored persona content into the shape the edit form works on. toDraft fills in defaults,
 * narrows the model choice to the first one and evens out the examples through pairShots.
 * emptyPersona sends blank content down the same path, so a new persona starts with the same
 * defaults as a loaded one.
 */
import type { PersonaContent } from '#ui/data/personas/personaVersions.ts'
import type { FewShotPrompt } from '#ui/data/schema/personaRecords.ts'
import { firstChosen } from '#ui/chat/split/findChosenModel.ts'
import { copyRecord } from '#ui/core/json.ts'
import { contentOf } from '#ui/data/personas/personaVersions.ts'

export type PersonaDraft = PersonaContent & { tags: string[] }

/** Examples are pairs: what a user asks, and the answer to it. */
export function pairShots(shots: readonly FewShotPrompt[] | null | undefined): FewShotPrompt[] {
  // A type outside the three known ones becomes 'assistant'; null or undefined gives an empty
  // list.
  const known = (shots ?? []).map(({ type, text }): FewShotPrompt => ({ type: ['user', 'assistant', 'system'].includes(type) ? type : 'assistant', text }))
  // Only the count is evened out, not the order of types: a lone question 'Q' gets an empty answer
  // after it.
  return known.length % 2 ? [...known, { type: 'assistant', text: '' }] : known
}

export function emptyPersona(): PersonaDraft {
  return toDraft({
    name: '',
    colorIcon: null,
    description: null,
    systemPrompt: { text: '', mode: 'append' },
    partialRTDInfo: null,
    partialSelectableAttachments: null,
    partialToolsetsInfo: null,
    partialKnowledgeStacksInfo: null,
    partialLiveContextsInfo: null,
    contextShieldInfo: null,
    partialModelInfo: null,
    fewShotPrompts: null,
    extras: null,
  }, [])
}

export function toDraft(source: PersonaContent, tags: readonly string[]): PersonaDraft {
  const content = copyRecord(contentOf(source))
  return {
    ...content,
    systemPrompt: { text: content.systemPrompt.text ?? '', mode: content.systemPrompt.mode ?? 'append' },
    partialModelInfo: firstChosen(content.partialModelInfo) ?? null,
    fewShotPrompts: pairShots(content.fewShotPrompts),
    tags: [...tags],
  }
}
