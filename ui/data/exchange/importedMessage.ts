import { z } from 'zod'

const record = z.looseObject({})
const attachments = z.array(z.looseObject({ id: z.string() })).optional()

const text = z.string().nullish()

/** Only what the program itself writes: it decides which messages a model reads. What cannot be read must not cost the conversation. */
const messageExtras = z.object({
  agentModeData: record.nullish(),
  hiddenFromCrewContext: z.boolean().nullish().catch(null),
  personaContext: z.object({ id: z.string(), name: z.string(), runAsAutoResponder: z.boolean().optional(), contextMessagesCount: z.number().optional(), isolateResponse: z.boolean().optional() }).nullish().catch(null),
  sources: z.array(z.object({ id: text, url: text, title: text, siteName: text, snippet: text })).nullish().catch(null),
})

/** What a message of a file must hold for the screen to show it. Those below it are checked in their turn. */
export const importedMessage = z.looseObject({
  role: z.string(),
  modelName: z.string().nullish(),
  content: z.union([
    z.array(z.looseObject({ type: z.string(), text: z.string().nullish() })),
    z.looseObject({ text: z.string().nullish() }),
    // Other programs write a message as its text.
    z.string().transform(text => [{ type: 'text', text }]),
  ]).nullish(),
  attachments: z.looseObject({ documents: attachments, images: attachments, webpages: attachments, youTubeLinks: attachments }).nullish(),
  responseMetricsInfo: record.nullish(),
  personaName: z.string().nullish(),
  visibility: z.enum(['hidden', 'isolatedContext', 'isolatedContextHidden']).nullish().catch(null),
  extras: messageExtras.nullish(),
  toolCall: z.looseObject({ calls: z.array(record) }).nullish(),
  rtdInfo: z.looseObject({ sources: z.array(record).nullish() }).nullish(),
  knowledgeStackChunks: z.looseObject({ chunks: z.array(record).nullish() }).nullish(),
  branches: z.array(z.unknown()).nullish(),
})
