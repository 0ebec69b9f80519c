import type { UserPersonaMemory } from '#ui/data/schema/personaRecords.ts'
import { beginningOf } from '#ui/core/beginningOf.ts'
import { generateId } from '#ui/core/generateId.ts'

/** A memory while it is written: every field is there. */
export interface MemoryDraft extends UserPersonaMemory { summary: string, detail: string, pairs: { id: string, key: string, value: string }[] }

const LONGEST_TITLE = 60

export const emptyPair = (id = generateId()) => ({ id, key: '', value: '' })

export function toMemoryDraft(memory: Partial<UserPersonaMemory> = {}): MemoryDraft {
  const { id = generateId(), type = 'note', title = '', summary, detail, pairs, label = '', value = '', ...others } = memory
  const texts = { id, type, title, summary: summary ?? '', detail: detail ?? '' }
  if (type === 'note')
    return { ...memory, ...texts, pairs: pairs ?? [] }
  // Older ones have their first pair a second time, beside the others. The same memory always gives the same draft: what was typed over it is known by that.
  return { ...others, ...texts, pairs: pairs?.length ? pairs : [{ id, key: label, value }] }
}

/** As it is stored; nothing when nothing was written. A memory without a title is named after its first words. */
export function toMemory({ pairs, ...draft }: MemoryDraft): UserPersonaMemory | undefined {
  const [title, summary, detail] = [draft.title, draft.summary, draft.detail].map(text => text.trim()) as [string, string, string]
  const kept = pairs.map(({ id, key, value }) => ({ id, key: key.trim(), value: value.trim() })).filter(({ key, value }) => key || value)
  const firstWords = [title, summary, detail, ...kept.map(({ key, value }) => `${key} ${value}`.trim())].find(Boolean)
  return firstWords ? { ...draft, title: title || beginningOf(firstWords.split('\n')[0]!, LONGEST_TITLE), summary: summary || null, detail: detail || null, ...draft.type === 'structured' && { pairs: kept } } : undefined
}
