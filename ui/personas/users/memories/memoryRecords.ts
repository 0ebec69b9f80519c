import type { UserPersonaMemory } from '#ui/data/schema/personaRecords.ts'
import { generateId } from '#ui/core/generateId.ts'
import { beginningOf } from '#ui/core/texts/beginningOf.ts'

/** A memory while it is written: every field is there. */
export interface MemoryDraft extends UserPersonaMemory { summary: string, detail: string, pairs: { id: string, key: string, value: string }[] }

const LONGEST_TITLE = 60

export const emptyPair = (id = generateId()) => ({ id, key: '', value: '' })

export function toMemoryDraft(memory: Partial<UserPersonaMemory> = {}): MemoryDraft {
  const { id = generateId(), type = 'note', title = '', summary, detail, pairs, label = '', value = '', ...others } = memory
  const texts = { id, type, title, summary: summary ?? '', detail: detail ?? '' }
  if (type === 'note')
    return { ...memory, ...texts, pairs: pairs ?? [] }
  // Older memories have their first pair in `label` and `value`, too. Without `pairs`, that one gets the memory's id: the same memory must always give the same draft, by which typed changes are noticed.
  return { ...others, ...texts, pairs: pairs?.length ? pairs : [{ id, key: label, value }] }
}

/** The memory as it is stored; nothing when the draft is empty. Without a title, it is named after its first words. */
export function toMemory({ pairs, ...draft }: MemoryDraft): UserPersonaMemory | undefined {
  const [title, summary, detail] = [draft.title, draft.summary, draft.detail].map(text => text.trim()) as [string, string, string]
  const kept = pairs.map(({ id, key, value }) => ({ id, key: key.trim(), value: value.trim() })).filter(({ key, value }) => key || value)
  const firstWords = [title, summary, detail, ...kept.map(({ key, value }) => `${key} ${value}`.trim())].find(Boolean)
  return firstWords
    ? {
        ...draft,
        title: title || beginningOf(firstWords.split('\n')[0]!, LONGEST_TITLE),
        summary: summary || null,
        detail: detail || null,
        ...draft.type === 'structured' && { pairs: kept },
      }
    : undefined
}
