import type { LanguageModel, LogWarningsFunction, ModelMessage, Tool } from 'ai'
import type { ShortenedPrompt } from '#ui/data/schema/messageRecords.ts'
import type { ModelInfo, ModelPurposes } from '#ui/data/schema/modelInfo.ts'
import type { LanguageModelProvider } from '../providers/languageModelProvider.ts'
import type { Pauses } from './refusals/askWhenFree.ts'
import type { CallParams } from './request/modelParams.ts'
import { isStepCount, wrapLanguageModel } from 'ai'
import { nameOfModelFile } from '#shared/models/nameOfModelFile.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { localEngines } from '../discovery/localEngines.ts'
import { findCataloguePurpose } from '../discovery/modelCatalogue.ts'
import { applyNativeProviderTools } from '../providers/nativeProviderTools.ts'
import { isOllamaCompatibleProvider } from '../providers/providerKinds.ts'
import { useLanguageModelsRegistryStore } from '../registry/languageModelsRegistryStore.ts'
import { addGeminiSearchTool } from '../thinking/geminiSearchTool.ts'
import { withoutEarlierThinking } from '../thinking/withoutEarlierThinking.ts'
import { modelServerMiddleware } from './modelServer.ts'
import { askAgainMiddleware } from './refusals/askAgain.ts'
import { askWhenFreeMiddleware } from './refusals/askWhenFree.ts'
import { completeTools } from './refusals/completeTools.ts'
import { fitPrompt } from './refusals/fitPrompt.ts'
import { markLateErrorsMiddleware, refuseLongWaitsMiddleware } from './refusals/refuseLongWaits.ts'
import { smallerPictures } from './refusals/smallerPictures.ts'
import { withoutPictures } from './refusals/withoutPictures.ts'
import { fittingThoughts } from './refusals/withoutThoughts.ts'
import { ignoreUnknownPiecesMiddleware } from './reply/ignoreUnknownPieces.ts'
import { joinFastDeltasMiddleware } from './reply/joinFastDeltas.ts'
import { keepLongIdsMiddleware } from './reply/keepLongIds.ts'
import { askToGoOn } from './request/askToGoOn.ts'
import { buildCallParams, findRegistryModel, mergeModelParams } from './request/buildCallParams.ts'
import { toClientSettings } from './request/clientSettings.ts'
import { repairToolCall } from './request/fitToolInput.ts'
import { formerTools } from './request/formerTools.ts'
import { normalizeModelParams } from './request/modelParams.ts'
import { toolPicturesMiddleware } from './request/toolPictures.ts'

type Tools = Record<string, Tool>

/** How often a model may call tools and go on in one run. */
const DEFAULT_STEP_LIMIT = 50

const TOOL_CHOICES = ['auto', 'none', 'required'] as const

function toolSettings(tools: Tools, { toolChoice }: CallParams, stepLimit: number) {
  const choice = TOOL_CHOICES.find(known => known === toolChoice)
  return {
    tools,
    toolChoice: choice,
    repairToolCall,
    stopWhen: isStepCount(stepLimit),
    // A model that must call a tool in every step would never answer.
    prepareStep: ({ stepNumber }: { stepNumber: number }) => choice === 'required' && stepNumber > 0 ? { toolChoice: 'auto' as const } : undefined,
  }
}

/** Without tools, a model may still call one that it had before. Told that there is none, it answers. */
function settingsWithoutTools(vendorId: string, messages: ModelMessage[], stepLimit: number, takesTools = false) {
  // Claude refuses a conversation with calls unless their tools are named. Bedrock's adapter leaves out what tools have said once no tool can be called.
  const toolChoice = vendorId === 'anthropic' ? 'none' as const : vendorId === 'amazonBedrock' && takesTools ? 'auto' as const : undefined
  const tools = toolChoice ? formerTools(messages) : {}
  return { ...Object.keys(tools).length > 0 && { tools, toolChoice }, stopWhen: isStepCount(Math.min(stepLimit, 3)) }
}

function refuseToolsOfMultiAgentModel(vendorId: string, modelId: string, tools: Tools): void {
  const toolNames = Object.keys(tools)
  if (vendorId !== 'xai' || !/multi-agent/i.test(modelId) || toolNames.length === 0)
    return
  const userMessage = t('modelCall.noToolsForMultiAgent', { tools: formatList(toolNames) })
  throw Object.assign(new Error(userMessage), { data: { code: 'xaiMultiAgentUnsupportedClientTools', toolNames, userMessage } })
}

/** Some of these servers silently leave out the beginning of a long prompt: of a file that is attached to several prompts, they must get each copy. */
const MAY_FORGET = ['openaiCompatible', 'lmStudio', 'vornHalyx']

/** Whether a model gets the pictures of tools. Behind a gateway, only a list of all makers' models may know that. */
function seesPictures(vendorId: string, modelId: string, purpose?: ModelPurposes): boolean {
  return purpose?.vision ?? (vendorId === 'openaiCompatible' && findCataloguePurpose('openRouter', modelId).vision === true)
}

export interface PreparedModelCall {
  provider: LanguageModelProvider
  /** The model answers piece by piece. */
  isStreaming: boolean
  pauses: Pauses
  /** What the client library is called with, but for the abort signal. */
  options: {
    model: LanguageModel
    messages: ModelMessage[]
    allowSystemInMessages: true
    onWarning: LogWarningsFunction
    onLanguageModelCallStart?: () => void
  }
}

export interface ModelCallRequest {
  messages: ModelMessage[]
  modelInfo: ModelInfo
  tools?: Tools
  stepLimit?: number
  /** The messages end with half a reply, which is to go on. */
  isContinued?: boolean
  /** Somebody waits for the answer: a provider that is busy for a moment is asked again. */
  isPatient?: boolean
  /** The reply that tells of such a pause. */
  replyId?: string
  /** Called for each request that its server took only in a shorter form. */
  onShortened?: (prompt: ShortenedPrompt) => void
  /** Called for each request that its server took only without pictures. */
  onWithoutPictures?: () => void
}

/** Finds the model and brings everything into the form that the client library and the vendor expect. */
export async function prepareModelCall(request: ModelCallRequest): Promise<PreparedModelCall> {
  const { messages, modelInfo: chosen, tools = {}, stepLimit = DEFAULT_STEP_LIMIT } = request
  const { isContinued = false, isPatient, replyId, onShortened, onWithoutPictures } = request
  const registry = useLanguageModelsRegistryStore()
  await registry.untilProviderMoved(chosen.providerId)
  const findModel = registry.findCoreLanguageModel(chosen)
  const { languageModelProvider: provider } = findModel()
  const server = provider && await localEngines()?.findModelServer(provider)
  const modelInfo = { ...chosen, modelParams: { ...normalizeModelParams(server?.modelParams?.()), ...normalizeModelParams(chosen.modelParams) } }
  const modelParams = mergeModelParams(modelInfo)
  const { coreLanguageModel } = findModel(modelParams)
  if (!coreLanguageModel || !provider)
    throw new Error(t('modelCall.modelNotFound'))
  const vendorId = provider.metadata.providerId
  refuseToolsOfMultiAgentModel(vendorId, modelInfo.id, tools)

  const withSearch = addGeminiSearchTool({ tools, provider, isWanted: modelParams.useSearchGrounding === true })
  const allTools = applyNativeProviderTools({ languageModelProvider: provider, nativeToolsConfig: modelParams.nativeTools, tools: withSearch })
  const hasTools = Object.keys(allTools).length > 0
  const call = await provider.transformHook({
    messages: withoutEarlierThinking(isContinued ? askToGoOn(messages, provider) : messages),
    model: coreLanguageModel,
    params: await buildCallParams({ modelInfo, provider, hasTools }),
    providerId: vendorId,
  })
  const { purpose, maxContextSize, label = nameOfModelFile(modelInfo.id) } = findRegistryModel(provider, modelInfo.id)?.metadata ?? {}
  const isOllama = isOllamaCompatibleProvider(vendorId)
  // For Ollama's models the program takes as much as there is memory for, unless the user has set a size.
  const hasAdjustableContext = isOllama ? modelParams.numCtx !== undefined : vendorId === 'llamacpp' && server !== undefined
  const canGrow = ({ contextSize = 0 }: ShortenedPrompt) => hasAdjustableContext && contextSize < (maxContextSize || Infinity)
  const pauses = { ms: 0 }
  const middleware = [
    joinFastDeltasMiddleware,
    ignoreUnknownPiecesMiddleware,
    keepLongIdsMiddleware,
    refuseLongWaitsMiddleware,
    ...isPatient ? [askWhenFreeMiddleware(replyId, pauses)] : [],
    toolPicturesMiddleware(seesPictures(vendorId, modelInfo.id, purpose)),
    askAgainMiddleware([
      withoutPictures(onWithoutPictures),
      smallerPictures(`${modelInfo.providerId} ${modelInfo.id}`),
      completeTools,
      fittingThoughts,
      // The last one, since a refusal may quote the conversation, and with it words like "context window".
      fitPrompt({
        strategy: modelParams.truncationStrategy,
        sendsCopies: MAY_FORGET.includes(vendorId),
        // Older versions of Ollama tell no figures, and a story may be many times as long as their context. They refuse within a tenth of a second.
        tries: isOllama ? 8 : undefined,
        onShortened: prompt => onShortened?.({ ...prompt, canGrow: canGrow(prompt) }),
      }),
    ]),
    ...server ? [modelServerMiddleware(server, { id: modelInfo.id, label })] : [],
    markLateErrorsMiddleware,
  ]
  return {
    provider,
    isStreaming: purpose?.streaming !== false,
    pauses,
    options: {
      ...toClientSettings(vendorId, call.params),
      ...hasTools ? toolSettings(allTools, call.params, stepLimit) : settingsWithoutTools(vendorId, call.messages, stepLimit, purpose?.tools),
      model: typeof call.model === 'string' ? call.model : wrapLanguageModel({ model: call.model, middleware }),
      messages: call.messages,
      allowSystemInMessages: true,
      onWarning: ({ warnings }) => logDebug('The model call was adjusted', vendorId, modelInfo.id, warnings),
    },
  }
}
