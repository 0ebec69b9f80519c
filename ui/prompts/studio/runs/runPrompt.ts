/*
 * Sends one prompt to one model and gathers the reply as it streams in. The messages are built
 * first, with environment variables filled in; then the providers are made ready, the model is
 * looked up, and the stream fills one shared `outcome` with text, token counts and errors. Callers
 * get the text so far through `onText` and a finished copy of the outcome at the end.
 */
import type { ModelMessage } from 'ai'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { substituteEnvVars } from '#ui/data/environments/substituteEnvVars.ts'
import { endReasonOf, textOfEndReason } from '#ui/models/call/reply/replyEnd.ts'
import { isFinalStreamStatus } from '#ui/models/call/reply/streamingMessageUpdate.ts'
import { mergeModelParams } from '#ui/models/call/request/buildCallParams.ts'
import { useMessageStreaming } from '#ui/models/call/useMessageStreaming.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

interface PromptRunRequest {
  modelInfo: ModelInfo
  prompt: string
  systemPrompt?: string
}

interface PromptRunOutcome {
  output: string
  error?: string
  latencyMs: number
  inputTokens?: number
  outputTokens?: number
}

/**
 * Used below where a model sets nothing itself, and by the studio's models store for newly chosen
 * models.
 */
export const DEFAULT_CALL = { temperature: 0.7, maxOutputTokens: 2048 }

/** What a run is called with, whichever of the model's settings say so. */
export function callParamsOf(modelInfo: ModelInfo): typeof DEFAULT_CALL {
  // The later spread wins: a merged temperature of 0.2 replaces 0.7, while 2048 stays if the model
  // names no limit. Other merged settings are not passed on from here.
  const { temperature, maxOutputTokens } = { ...DEFAULT_CALL, ...mergeModelParams(modelInfo) } as typeof DEFAULT_CALL
  return { temperature, maxOutputTokens }
}

/** One call of one model. It never fails: what went wrong is part of the outcome, beside the text that had come. */
export async function runPrompt(
  { modelInfo, prompt, systemPrompt }: PromptRunRequest,
  { signal, onText }: { signal: AbortSignal, onText: (text: string) => void },
): Promise<PromptRunOutcome> {
  // Taken before the providers are made ready, so the latency includes that wait.
  const startedAt = performance.now()
  const outcome: PromptRunOutcome = { output: '', latencyMs: 0 }
  // Fills in environment variables, as in a chat.
  const fill = (text: string) => substituteEnvVars(text, useEnvironmentsStore().getCombinedEnvVars())
  // A blank system prompt gives no system message at all, rather than an empty one.
  const messages: ModelMessage[] = [...systemPrompt?.trim() ? [{ role: 'system' as const, content: fill(systemPrompt) }] : [], {
    role: 'user',
    content: fill(prompt),
  }]
  try {
    const registry = useLanguageModelsRegistryStore()
    // Has to come before the lookup below, which would otherwise search providers that may not be
    // ready yet.
    await untilAborted(registry.ensureInferenceProvidersReady(modelInfo.providerId), signal)
    if (!registry.findModelAndProvider({ modelId: modelInfo.id, providerId: modelInfo.providerId }).model)
      return { ...outcome, error: t('promptStudio.runs.noProvider') }
    await untilAborted(useMessageStreaming().start(messages, {
      modelInfo: { ...modelInfo, modelParams: { ...modelInfo.modelParams, ...callParamsOf(modelInfo) } },
      abortSignal: signal,
      tools: {},
      onGenerate(update) {
        const { parts, usage, error, status } = update
        // Replaces the text instead of appending to it: each update carries the parts from which
        // the whole text is read.
        outcome.output = getMessageContentText(parts)
        onText(outcome.output)
        // A server that does not count tokens reports zero.
        outcome.inputTokens = usage?.promptTokens || outcome.inputTokens
        // `||` keeps the last count that was not zero, so a later update without usage does not
        // wipe it.
        outcome.outputTokens = usage?.completionTokens || outcome.outputTokens
        // A reason is looked for only once the status is final; an error in the same update takes
        // precedence over it.
        const reason = isFinalStreamStatus(status) && endReasonOf(update, parts)
        if (error)
          outcome.error = error.message || t('promptStudio.runs.failed')
        else if (reason)
          outcome.error = textOfEndReason(reason)
      },
    }), signal)
  }
  catch (error) {
    // Text that arrived before the failure stays in `outcome.output`.
    if (!signal.aborted)
      outcome.error = (error instanceof Error && error.message) || t('promptStudio.runs.failed')
  }
  // Comes last so that a cancelled run says so, whatever error was noted before and whether or not
  // the call threw.
  if (signal.aborted)
    outcome.error = t('promptStudio.runs.cancelled')
  return { ...outcome, latencyMs: Math.round(performance.now() - startedAt) }
}
