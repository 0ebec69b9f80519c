/*
 * Turns a chat message into a memory draft by asking a model for JSON and checking its reply
 * against a schema. The request picks the model for the task, builds the prompt from the message's
 * trimmed text and hands the reply to the reader. A reply that cannot be read becomes an error; a
 * draft is only returned, not stored.
 */
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { MemoryDraft } from './memoryRecords.ts'
import { z } from 'zod'
import { modelForTask } from '#ui/chat/split/modelForTask.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { textOfMessage } from '#ui/data/conversations/messageContent.ts'
import { useOneOffMessageStreaming } from '#ui/models/call/useOneOffMessageStreaming.ts'
import { extractJsonFromModelText } from '#ui/models/oneShot/extractJson.ts'
import { buildUserPersonaMemoryPrompt } from '#ui/models/prompts/promptBuilders.ts'
import { toMemoryDraft } from './memoryRecords.ts'

const text = z.string().nullish()
/**
 * Keys and values are coerced, so a number such as 42 becomes "42" instead of failing the whole
 * answer.
 */
const answer = z.object({
  type: z.enum(['note', 'structured']),
  title: z.string(),
  summary: text,
  detail: text,
  pairs: z.array(z.object({ key: z.coerce.string(), value: z.coerce.string() })).nullish(),
})
/**
 * Taken from the schema, so that extraction and validation go by the same field names.
 */
const KEYS = Object.keys(answer.shape)

/** What a model wrote, also when it was cut off or stands among other text. */
export function readMemoryAnswer(reply: string): MemoryDraft | undefined {
  const { data } = answer.safeParse(extractJsonFromModelText(reply, KEYS))
  // The schema has no ids for pairs, so each gets a fresh one here.
  return data && toMemoryDraft({ ...data, pairs: data.pairs?.map(pair => ({ id: generateId(), ...pair })) })
}

/** Has a model make one memory of a message. */
export function extractMemory(
  { node, splitId, conversationId, signal }: { node: MessageNode, splitId: string, conversationId: string, signal: AbortSignal },
): Promise<Result<MemoryDraft>> {
  return Result.from(async () => {
    const modelInfo = (await modelForTask(splitId, 'userPersonaMemoryExtraction', node)).unwrap()
    const content = await buildUserPersonaMemoryPrompt({ messageRole: node.role, messageText: textOfMessage(node).trim() })
    const reply = await useOneOffMessageStreaming({ chatSplitId: splitId, conversationId }).streamOneOffMessage({
      modelInfo,
      abortSignal: signal,
      takesPart: true,
      messages: [{ role: 'system', content: 'You are a memory extraction engine. Output valid JSON only.' }, { role: 'user', content }],
    })
    const draft = readMemoryAnswer(reply.unwrap().message)
    if (!draft)
      throw new Error(t('userPersonas.memories.unreadable'))
    return draft
  })
}
