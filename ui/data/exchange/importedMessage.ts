/*
 * Zod schemas that check what an import file claims before it is taken over. importedMessage puts
 * the smaller schemas together: columns and extras that end in `.catch(null)` turn to null when
 * malformed, while a wrong role, content or tool call fails the whole message. Plain objects drop
 * keys they don't list; loose ones keep them. The `satisfies` clauses tie the columns and extras
 * to the lists of the export, so both sides must change together.
 */
import type { PersonaContext } from '../schema/messageExtras.ts'
import type { ExportedColumn, ExportedExtra } from './exportRecords.ts'
import { z } from 'zod'
import { databaseTime } from './databaseTime.ts'

/**
 * Accepts an object with whatever keys and keeps them. It has no fallback of its own, so another
 * kind of value fails the schema around it.
 */
const record = z.looseObject({})
/**
 * A group may be absent but not null, and each attachment in it needs a string id.
 */
const attachments = z.array(z.looseObject({ id: z.string() })).optional()

const text = z.string().nullish()
/**
 * The forgiving twin of `text`: 42 as a branch label becomes null, whereas 42 as the title of a
 * source fails `text` and costs the whole list of sources.
 */
const word = text.catch(null)
/**
 * Nothing is coerced: the string "true" becomes null, not true.
 */
const flag = z.boolean().nullish().catch(null)
const shortened = z.object({ promptTokens: z.number().optional(), contextSize: z.number().optional(), canGrow: z.boolean().optional() }).nullish().catch(null)

/**
 * Id and name are required. If one is missing, the whole context becomes null instead of a
 * half-filled one.
 */
const personaContext = z.object({
  id: z.string(),
  name: z.string(),
  runAsAutoResponder: z.boolean().optional(),
  contextMessagesCount: z.number().optional(),
  hideAndIsolateSystemPrompt: z.boolean().optional(),
  isolateResponse: z.boolean().optional(),
} satisfies Record<keyof PersonaContext, z.ZodType>).nullish().catch(null)

/** Takes only extras that the program itself writes: they decide which messages a model reads. One that cannot be read must not cost the conversation. */
const messageExtras = z.object(
  {
    agentModeData: record.nullish(),
    hiddenFromCrewContext: flag,
    crewTargetPersonaIds: z.array(z.string()).nullish().catch(null),
    sentAsAssistant: flag,
    isFewShotPrompt: flag,
    fewShotPersonaId: word,
    isManuallyEdited: flag,
    branchLabel: word,
    status: z.enum(['aborted', 'error']).nullish().catch(null),
    errorMessage: word,
    wasWhole: flag,
    endReason: z.enum(['length', 'content-filter', 'empty', 'steps', 'refused']).nullish().catch(null),
    shortened,
    withoutPictures: flag,
    personaContext,
    sources: z.array(z.object({ sourceType: text, id: text, number: z.number().nullish(), url: text, title: text, siteName: text, snippet: text }))
      .nullish()
      .catch(null),
  } satisfies Record<ExportedExtra, z.ZodType>,
)

/**
 * Falls back as a whole: { a: 5, b: null } stays, but { a: 5, b: "x" } becomes null.
 */
const numbers = z.record(z.string(), z.number().nullish()).nullish().catch(null)

/**
 * Spread into importedMessage. A column newly set to true for the export does not compile until it
 * has a schema here.
 */
const messageColumns = {
  id: word,
  createdAt: databaseTime,
  modelInfo: z.looseObject({ id: z.string(), providerId: z.string() }).nullish().catch(null),
  visibility: z.enum(['hidden', 'isolatedContext', 'isolatedContextHidden']).nullish().catch(null),
  contextShieldInfo: z.object({ isEnabled: z.boolean(), contextSummary: word, shortened }).nullish().catch(null),
  toolsetsInfo: z.object({ toolsetIds: z.array(z.string()) }).nullish().catch(null),
  completionTokensUsage: numbers,
  toolCallTokensUsageAggregate: numbers,
  responseMetricsInfo: record.nullish(),
  forgeContent: z.object({ text: z.string(), type: z.literal('forge') }).nullish().catch(null),
} satisfies Record<ExportedColumn, z.ZodType>

/**
 * `data` may be null but not absent. The fallback sits on the list in importedMessage, so one bad
 * entry drops all live contexts of that message.
 */
const importedLiveContext = z.object({
  liveContextId: text,
  data: z.object({ content: z.string().optional(), prompt: z.string().optional() }).nullable(),
  isSelected: z.boolean(),
})

/** What a message of a file must hold for the screen to show it. Those below it are checked in their turn. */
export const importedMessage = z.looseObject({
  role: z.string(),
  modelName: z.string().nullish(),
  content: z.union([
    z.array(z.looseObject({ type: z.string(), text: z.string().nullish() })),
    z.looseObject({ text: z.string().nullish() }),
    // Other programs write the content as plain text.
    z.string().transform(text => [{ type: 'text', text }]),
  ]).nullish(),
  attachments: z.looseObject({ documents: attachments, images: attachments, webpages: attachments, youTubeLinks: attachments }).nullish(),
  personaName: z.string().nullish(),
  ...messageColumns,
  extras: messageExtras.nullish(),
  toolCall: z.looseObject({ calls: z.array(record) }).nullish(),
  rtdInfo: z.looseObject({ sources: z.array(record).nullish() }).nullish(),
  knowledgeStackChunks: z.looseObject({ chunks: z.array(record).nullish() }).nullish(),
  liveContexts: z.array(importedLiveContext).nullish().catch(null),
  branches: z.array(z.unknown()).nullish(),
})

/** What coding agents planned in a chat. */
export const importedPlans = z
  .array(z.object({ entries: z.array(record), totalDurationMs: z.number().nullish(), createdAt: databaseTime }))
  .nullish()
  .catch(null)
