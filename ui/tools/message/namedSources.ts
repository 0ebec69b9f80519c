import type { MessageNode } from '#ui/chat/tree/messageNode.ts'

interface NamedSource { id: string, number: number, url?: string, title?: string }

/** The pages that the model's provider names as the sources of a message. What the program's own web search has found has no `sourceType`, and is listed with the search. */
export function namedSources({ extras, rtdId }: Pick<MessageNode, 'extras' | 'rtdId'>): NamedSource[] {
  const sources = (extras?.sources ?? []) as (Partial<NamedSource> & { id: string, sourceType?: string })[]
  return sources
    // Citations without a number of their own go by the place in the whole list.
    .map((source, index) => ({ ...source, number: source.number ?? index + 1 }))
    .filter(({ sourceType }) => !rtdId || sourceType)
}
