import type { PersonaContent } from '#ui/data/personas/personaVersions.ts'
import type { FewShotPrompt } from '#ui/data/schema/personaRecords.ts'
import { copyRecord } from '#ui/core/json.ts'
import { contentOf } from '#ui/data/personas/personaVersions.ts'

/** A persona as it is edited. */
export type PersonaDraft = PersonaContent & { tags: string[] }

/** Examples are pairs: what a user asks, and the answer to it. */
export function pairShots(shots: readonly FewShotPrompt[] | null | undefined): FewShotPrompt[] {
  const known = (shots ?? []).map(({ type, text }): FewShotPrompt => ({ type: ['user', 'assistant', 'system'].includes(type) ? type : 'assistant', text }))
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
  return { ...content, systemPrompt: { text: content.systemPrompt.text ?? '', mode: content.systemPrompt.mode ?? 'append' }, fewShotPrompts: pairShots(content.fewShotPrompts), tags: [...tags] }
}

const isEmpty = (value: unknown): boolean => value === null || value === undefined || value === false || value === '' || (typeof value === 'object' && Object.values(value).every(isEmpty))

/** What has been switched on and off again, or chosen and removed, is as before. */
function withoutEmpty(value: unknown): unknown {
  if (Array.isArray(value))
    return value.map(withoutEmpty)
  if (typeof value !== 'object' || value === null)
    return value
  return Object.fromEntries(Object.entries(value).filter(([, field]) => !isEmpty(field)).sort(([a], [b]) => a < b ? -1 : 1).map(([key, field]) => [key, withoutEmpty(field)]))
}

export const isSameDraft = (a: PersonaDraft, b: PersonaDraft): boolean => JSON.stringify(withoutEmpty(a)) === JSON.stringify(withoutEmpty(b))
