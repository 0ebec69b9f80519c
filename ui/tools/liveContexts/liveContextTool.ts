/*
 * Offers live contexts to a model as tools, so that it can fill in their placeholders and send the
 * request itself. A call prepares and sends the request, stores the answer as a result of the
 * prompt, reports the id of that row and hands the data to the model. Failures become an answer
 * with the status "error", while an abort is thrown on.
 */
import type { Tool } from 'ai'
import type { LiveContextRow } from '#ui/data/schema/schema.ts'
import { tool } from 'ai'
import { z } from 'zod'
import { cutAnswer } from '#ui/chat/request/cutAnswers.ts'
import { timeForModels } from '#ui/chat/request/timeForModels.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { saveLiveContextResults } from '#ui/data/tools/liveContexts.ts'
import { makeUniqueName } from '#ui/data/tools/uniqueName.ts'
import { LIVE_CONTEXT_TOOL_PREFIX } from '#ui/models/call/internalToolNames.ts'
import { sanitizeToolName } from '../request/toolNames.ts'
import { collectLiveContextPlaceholders, fillTextPlaceholders } from './placeholders.ts'
import { prepareLiveContextRequest, sendLiveContextRequest } from './requestLiveContext.ts'

interface ToolOptions {
  /** Puts the send's variables into a text. */
  substitute: (text: string) => string
  /** The prompt that is answered. */
  messageId: string
  /**
   * Gets the id of the stored row after a call, but is not called when storing failed.
   */
  report: (resultIds: string[]) => void
}

const LONGEST_NAME = 64

export function createLiveContextTools(liveContexts: readonly LiveContextRow[], options: ToolOptions): Record<string, Tool> {
  const names = new Set<string>()
  return Object.fromEntries(liveContexts.map((liveContext) => {
    // The cut at 61 characters leaves three of the 64 for what tells equal names apart. A live
    // context without a name goes by its id.
    const name = makeUniqueName(`${LIVE_CONTEXT_TOOL_PREFIX}${sanitizeToolName(liveContext.name || liveContext.id)}`.slice(0, LONGEST_NAME - 3), names, '_')
    names.add(name)
    return [name, createLiveContextTool(liveContext, name, options)]
  }))
}

/** Lets a model send the request of a live context with values of its own. */
function createLiveContextTool(liveContext: LiveContextRow, toolName: string, { substitute, messageId, report }: ToolOptions): Tool {
  const { id: liveContextId, name, notes, payload, prompt } = liveContext
  // The quoted text of a placeholder becomes the model's hint for that argument, and one written
  // with a question mark may be left out.
  const inputs = collectLiveContextPlaceholders(liveContext).map(({ name, required, description }) => {
    const text = z.string().describe(description)
    return [name, required ? text : text.optional()]
  })

  const description = [
    `Fetch live context "${name}" and return processed data.`,
    'Fill input args to replace placeholders found in URL, headers, body, and prompt.',
    'Do not paste raw JSON to the user; integrate results into your next message.',
    ...notes?.trim() ? [`Notes: ${notes.trim()}`] : [],
  ].join(' ')
  return tool({
    description,
    inputSchema: z.object(Object.fromEntries(inputs)),
    async execute(values: Record<string, unknown>, { abortSignal: signal }) {
      signal?.throwIfAborted()
      try {
        const request = { payload, values, substitute, signal }
        const sent = prepareLiveContextRequest(request)
        const { origin, pathname } = new URL(sent.url)
        // The URL is logged without its query, which may hold a key.
        void useNotificationLogger().exposeInfo({
          message: t('liveContexts.executing'),
          metadata: { toolName, liveContextId, method: sent.method, url: origin + pathname },
        })
        const answer = await sendLiveContextRequest(sent, request)
        // JSON.stringify gives undefined for undefined, as when a processing function returns
        // nothing; the data is then an empty text.
        const data = cutAnswer(typeof answer === 'string' ? answer : JSON.stringify(answer) ?? '')
        // The row is not selected, since liveContextTexts puts selected rows into the prompt, and
        // the model gets this data as the tool's answer already.
        const saved = await saveLiveContextResults([{
          messageId,
          liveContextId,
          data: { content: data, prompt: fillTextPlaceholders(substitute(prompt ?? ''), values), fetchedAt: timeForModels() },
          isSelected: false,
        }])
        signal?.throwIfAborted()
        // If storing failed, the model still gets the data, just without a persistedId.
        const persistedId = saved.isOk ? saved.value[0]?.id : undefined
        if (persistedId)
          report([persistedId])
        // The address without the values of variables, which may be keys.
        return {
          status: 'success',
          liveContextId,
          request: { url: fillTextPlaceholders(payload.url, values), method: sent.method, headersUsed: Object.keys(sent.headers ?? {}) },
          data,
          persistedId,
        }
      }
      catch (error) {
        // A stopped call must not look like a failed one, so the abort is thrown before anything
        // is logged or answered.
        signal?.throwIfAborted()
        logError('createLiveContextTool: error', error)
        return { status: 'error', error: (error instanceof Error && error.message) || 'Unknown live context error' }
      }
    },
  })
}
