/*
 * Turns one chat into text for use outside the program, either as JSON that keeps the branches or
 * as Markdown under a front matter block. Both forms take the same options and leave out a date or
 * system prompt that is missing or empty. The Markdown form skips messages that are null or
 * undefined and puts a rule between the others, but none after the last.
 */
import type { ExportedMessage } from './exportRecords.ts'
import { writeEntry } from '#shared/skills/skillMd.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { textOfMessage } from '../conversations/messageContent.ts'
import { stringifyBranched } from './branchedJson.ts'

export interface SplitDocumentOptions { conversationTitle: string, splitCreatedAt?: string | null, systemPrompt?: string | null }

/** One chat for other programs. It cannot be imported again. */
export function exportSplitAsJson(branches: ExportedMessage[], { conversationTitle, splitCreatedAt, systemPrompt }: SplitDocumentOptions): string {
  const document = {
    title: conversationTitle || t('conversation.untitled'),
    ...splitCreatedAt && { createdAt: splitCreatedAt },
    ...systemPrompt && { systemPrompt },
    branches,
  }
  return stringifyBranched(document)
}

function speakerOf({ role, modelName, personaName }: ExportedMessage): string {
  if (role === 'user')
    return 'You'
  // Blank names fall through: a persona of spaces with the model name "m1" gives "m1", and two
  // blank names give "Assistant".
  return role === 'assistant' ? personaName?.trim() || modelName.trim() || 'Assistant' : 'Unknown'
}

/** One chat to read. */
export function conversationToMarkdown(
  messages: (ExportedMessage | null | undefined)[],
  { conversationTitle, splitCreatedAt, systemPrompt }: SplitDocumentOptions,
): string {
  const sections = messages.filter(message => message !== null && message !== undefined).map((message) => {
    const text = textOfMessage(message).trim()
    // A message without text keeps its speaker line and adds no empty lines below it.
    return ['', `**:${speakerOf(message)}:**`, ...text ? ['', text] : []]
  })
  return [
    '---',
    writeEntry('title', conversationTitle),
    ...splitCreatedAt ? [`date: ${splitCreatedAt}`] : [],
    '---',
    ...systemPrompt ? ['', '**:Model Instructions:**', systemPrompt, '', '---'] : [],
    ...sections.flatMap((section, index) => index < sections.length - 1 ? [...section, '', '---'] : section),
  ].join('\n').trimEnd()
}
