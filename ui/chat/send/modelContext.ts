import type { ExtraContext } from '#ui/chat/request/requestContext.ts'
import type { TruncationStrategy } from '#ui/chat/request/truncateConversation.ts'
import type { LanguageModelInfo } from '#ui/chat/split/languageModelInfoStore.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { MessageVisibility } from '#ui/data/schema/messageParts.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'

interface ModelContextSources {
  extras?: ExtraContext
  modelInfo: ModelInfo
  split: LanguageModelInfo
  streamingNode: MessageNode
  parentUserNode: MessageNode
  originNodeId?: string
}

const toNumber = (value: unknown) => value === undefined || value === null || value === '' || Number.isNaN(Number(value)) ? undefined : Number(value)

/** A send's context with what the middlewares have to know of the model and of the messages. */
export function buildModelContext({ extras = {}, modelInfo, split, ...nodes }: ModelContextSources): ExtraContext & { streamingNode: MessageNode } {
  const { numCtx, contextMessagesCount, truncationStrategy, numParallel } = { ...modelInfo.modelParams, ...modelInfo.advancedModelParams }
  return {
    ...extras,
    ...nodes,
    responseBag: extras.responseBag ?? {},
    combinedEnvVars: extras.combinedEnvVars ?? [],
    contextSize: toNumber(numCtx),
    modelMaxContextSize: split.languageModel?.metadata.maxContextSize ?? undefined,
    modelContextMessageWindowCount: toNumber(contextMessagesCount),
    truncationStrategy: truncationStrategy as TruncationStrategy | undefined,
    parallelSequences: toNumber(numParallel),
    splitLanguageModelInfoMetadata: { ...split },
  }
}

const isIndependentCrew = ({ crewContext }: ExtraContext) => crewContext?.contextMode === 'independent'

/** What a persona of an independent crew is asked and answers stays out of the others' context. */
export function visibilityOfUserMessage(extras: ExtraContext): MessageVisibility {
  const { runAsAutoResponder, hideAndIsolateSystemPrompt } = extras.personaContext ?? {}
  return isIndependentCrew(extras) && (runAsAutoResponder || hideAndIsolateSystemPrompt) ? 'isolatedContextHidden' : null
}

export function visibilityOfReply(extras: ExtraContext): MessageVisibility {
  const { runAsAutoResponder, isolateResponse } = extras.personaContext ?? {}
  return isIndependentCrew(extras) && (runAsAutoResponder || isolateResponse) ? 'isolatedContext' : null
}
