import type { PromptPersona } from './promptContent.ts'
import { userPersonaLines } from '#ui/chat/request/projectContext.ts'
import { beginningOf } from '#ui/core/texts/beginningOf.ts'

const MOST_MEMORIES = 20
const MOST_PREVIEWS = 5
const PREVIEW_LENGTH = 220
const BRIEF_LENGTH = 32
const BRIEF_WORDS = 5
const TOOL_HINT = 'When you need persona memory details, call USER_MEMORY_RETRIEVAL_TOOL directly in this chat runtime. Do not verify tool availability via shell commands or local DB inspection. Pass memoryId/id/memory_id or memoryTitle/title. If the tool call fails, use USER_MEMORY_DETAIL_PREVIEW when present.'

const shorten = (text: string) => text.length > PREVIEW_LENGTH ? `${beginningOf(text, PREVIEW_LENGTH)}…` : text
const inOneLine = (text = '') => text.replace(/\s+/g, ' ').trim()

/** A memory that says hardly more than its title is told whole: it is not worth a call of the tool. */
function isBrief(detail: string, { title, summary }: { title?: string, summary?: string }): boolean {
  const text = inOneLine(detail)
  return text.length < BRIEF_LENGTH || text.split(' ').length < BRIEF_WORDS
    || [title, summary].some(known => inOneLine(known).toLowerCase() === text.toLowerCase())
}

/** Who the user is, as an agent is told with each prompt: the newest memories, short ones whole, and how it gets the others. */
export function personaLines({ context, memory }: PromptPersona, hasMemoryTool: boolean): string[] {
  const retrievalToolName = hasMemoryTool ? context.retrievalToolName : undefined
  // New memories come last.
  const memoryMetadata = context.memoryMetadata?.slice(-MOST_MEMORIES)
  const previews = (memoryMetadata ?? []).flatMap((metadata) => {
    const detail = memory?.detailsById[metadata.id]?.trim()
    return detail && isBrief(detail, metadata) ? [`- id=${metadata.id} | detail=${shorten(inOneLine(detail.replace(/\s*\n\s*/g, ' | ')))}`] : []
  }).slice(0, MOST_PREVIEWS)
  return userPersonaLines({ ...context, memoryMetadata, retrievalToolName }).toSpliced(
    -1,
    0,
    ...previews.length > 0 ? ['<USER_MEMORY_DETAIL_PREVIEW>', ...previews, '</USER_MEMORY_DETAIL_PREVIEW>'] : [],
    ...retrievalToolName ? [`<USER_MEMORY_RETRIEVAL_TOOL_HINT>${TOOL_HINT}</USER_MEMORY_RETRIEVAL_TOOL_HINT>`] : [],
  )
}
