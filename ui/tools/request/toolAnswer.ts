/*
 * Converts the blocks of a tool's answer one by one into parts a model can read, then spends two
 * budgets on them in order, one for text and one for media. If only texts remain, they are joined
 * into one string; otherwise the parts go out as a list.
 */
import type { ContentBlock } from '@modelcontextprotocol/sdk/types.js'
import type { McpToolUseResult } from '#shared/channels/tools.ts'
import type { ToolResultOutput } from '#ui/chat/request/assistantParts.ts'
import { ANSWER_LIMIT, cutAnswer, FILE_NOTE } from '#ui/chat/request/cutAnswers.ts'

/**
 * Counted in characters of the encoded data, not in bytes of the file.
 */
const MEDIA_LIMIT = 20_000_000

type ContentPart = Extract<ToolResultOutput, { type: 'content' }>['value'][number]

const toText = (text: string): ContentPart => ({ type: 'text', text })

function toPart(block: ContentBlock): ContentPart {
  switch (block.type) {
    case 'text':
      return toText(block.text)
    case 'image':
    case 'audio':
      return { type: 'file', mediaType: block.mimeType, data: { type: 'data', data: block.data } }
    case 'resource_link':
      return toText([block.title ?? block.name, block.uri, block.description].filter(Boolean).join('\n'))
    case 'resource': {
      const { resource } = block
      if ('text' in resource)
        return toText(resource.text)
      // Only embedded pictures are passed on as files; other binary data is merely named by its
      // address and type.
      return resource.mimeType?.startsWith('image/')
        ? { type: 'file', mediaType: resource.mimeType, data: { type: 'data', data: resource.blob } }
        : toText(`${resource.uri} (${resource.mimeType ?? 'binary data'})`)
    }
    default:
      return toText(JSON.stringify(block))
  }
}

/** What a server has answered, in the form in which models read it: a plain text, or texts with pictures. */
export function toToolAnswer({ body: blocks = [], isError }: Pick<McpToolUseResult, 'body' | 'isError'>): string | ToolResultOutput {
  let textLeft = ANSWER_LIMIT
  let mediaLeft = MEDIA_LIMIT
  const parts = blocks.map(toPart).flatMap((part): ContentPart[] => {
    if (part.type === 'text') {
      const text = cutAnswer(part.text, textLeft)
      // The full length is charged, not the cut one, so a text that overran leaves nothing for
      // later ones.
      textLeft = Math.max(0, textLeft - part.text.length)
      return [toText(text)]
    }
    const size = part.type === 'file' && part.data.type === 'data' ? String(part.data.data).length : 0
    // A refused file is charged too: after 15 and 10 million, even a small third one becomes a
    // note.
    mediaLeft -= size
    return [mediaLeft < 0 ? toText(FILE_NOTE) : part]
  })
  if (!parts.every(part => part.type === 'text'))
    return { type: 'content', value: parts }
  const text = parts.map(({ text }) => text).join('\n\n')
  return isError ? { type: 'error-text', value: text } : text
}
