import { toReadableText } from '#ui/chat/messages/tools/toolCallTexts.ts'
import { humanizeKey } from '#ui/core/texts/humanizeKey.ts'

export interface ToolArgument { key: string, label: string, text: string }

const TEXTS_OF_EDITS = /^(?:(?:old|new)_?(?:str|string|text|source)|content|patch|diff|edits|changes)$/i

/** Each argument of a tool as one reads it. What is empty says nothing, and with the changes at hand, neither do the texts of an edit. */
export function readToolArguments(toolArgs: unknown, hasChanges = false): ToolArgument[] {
  if (typeof toolArgs !== 'object' || toolArgs === null || Array.isArray(toolArgs))
    return []
  return Object.entries(toolArgs)
    .filter(([key, value]) => value !== null && value !== undefined && !(hasChanges && TEXTS_OF_EDITS.test(key)))
    .map(([key, value]) => ({ key, label: humanizeKey(key), text: toReadableText(value) }))
    .filter(({ text }) => text.trim())
}
