import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { onScopeDispose, reactive, shallowRef } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { readingAll } from '#ui/models/call/request/modelParams.ts'
import { generateTextOnce, LEAST_FOR_THINKING } from '#ui/models/oneShot/generateTextOnce.ts'
import { formatModelErrorMessage } from '#ui/models/oneShot/modelErrorMessages.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { looksLikeRefusal } from './toolReplies.ts'

export interface ToolRequest<Outcome> {
  modelInfo: ModelInfo
  systemPrompt: string
  userMessage: string
  temperature: number
  maxOutputTokens: number
  /** The text that the reply holds anew, whole. A long one needs more than the usual tokens. */
  rewrites?: string
  /** Makes something of the reply; nothing when it cannot be read. */
  read: (reply: string) => Outcome | undefined
}

const LONGEST_QUOTE = 300

/** Enough for Chinese, too, which needs a token for nearly each sign of three bytes. */
const tokensFor = (text: string): number => Math.ceil(new TextEncoder().encode(text).length / 2.5)

/** One AI tool: asks a model, shows its reply while it grows, and keeps what was made of it until the tool runs again. */
export function useModelTool<Outcome>({ stopped, failed } = { stopped: t('promptStudio.ai.stopped'), failed: t('promptStudio.ai.failed') }) {
  const registry = useLanguageModelsRegistryStore()
  const state = reactive({ isLoading: false, rawText: '', error: undefined as string | undefined })
  const result = shallowRef<Outcome>()
  let stopper: AbortController | undefined

  function findLimit({ id, providerId, modelParams }: ModelInfo, usual: number): number {
    const { model } = registry.findModelAndProvider({ modelId: id, providerId })
    const wanted = Number(modelParams?.maxOutputTokens) || usual
    return model?.metadata.purpose?.thinking ? Math.max(wanted, LEAST_FOR_THINKING) : wanted
  }

  const stop = (): void => stopper?.abort()
  onScopeDispose(stop)

  return {
    state,
    result,
    stop,
    reset(): void {
      stop()
      stopper = undefined
      result.value = undefined
      Object.assign(state, { isLoading: false, rawText: '', error: undefined })
    },
    async run({ modelInfo, systemPrompt, userMessage, temperature, maxOutputTokens, rewrites = '', read }: ToolRequest<Outcome>): Promise<void> {
      stop()
      const own = new AbortController()
      stopper = own
      result.value = undefined
      Object.assign(state, { isLoading: true, rawText: '', error: undefined })
      /** Once another request has begun, this one changes nothing more. */
      const change = (values: Partial<typeof state>) => void (stopper === own && Object.assign(state, values))
      try {
        const reply = await generateTextOnce({
          modelInfo: readingAll(modelInfo),
          systemPrompt,
          userMessage,
          temperature: Number(modelInfo.modelParams?.temperature ?? temperature),
          maxOutputTokens: findLimit(modelInfo, Math.max(maxOutputTokens, tokensFor(rewrites))),
          abortSignal: own.signal,
          onTextChunk: rawText => change({ rawText }),
        })
        change({ rawText: reply })
        const outcome = read(reply)
        if (stopper !== own)
          return
        result.value = outcome
        if (!outcome)
          state.error = looksLikeRefusal(reply) ? reply.slice(0, LONGEST_QUOTE) : t('promptStudio.ai.unreadable')
      }
      catch (error) {
        const { message } = formatModelErrorMessage({
          errorMessage: error,
          contextLimitMessage: t('promptStudio.ai.tooLong'),
          tooSlowMessage: t('promptStudio.ai.tooSlow'),
          fallbackMessage: failed,
        })
        change({ error: own.signal.aborted ? stopped : message || failed })
      }
      finally {
        change({ isLoading: false })
      }
    },
  }
}

export type ModelTool<Outcome = unknown> = ReturnType<typeof useModelTool<Outcome>>
