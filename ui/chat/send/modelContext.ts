import type { MessageVisibility } from '#ui/data/schema/messageParts.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { CollectedContext, ExtraContext, ReplyContext } from '../request/requestContext.ts'
import type { LanguageModelInfo } from '../split/languageModelInfoStore.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { isSameModel } from '../split/callSettings.ts'

interface ModelContextSources {
  extras: CollectedContext
  modelInfo: ModelInfo
  split: LanguageModelInfo
  streamingNode: MessageNode
  parentUserNode: MessageNode
}

const toNumber = (value: unknown) => value === undefined || value === null || value === '' || Number.isNaN(Number(value)) ? undefined : Number(value)

/** A persona may answer with another model than the split's. */
function describeModel(modelInfo: ModelInfo): LanguageModelInfo {
  const { findModelAndProvider, findLanguageModelProvider } = useLanguageModelsRegistryStore()
  return {
    languageModel: findModelAndProvider({ modelId: modelInfo.id, providerId: modelInfo.providerId }).model ?? null,
    modelInfo,
    descriptiveProviderId: findLanguageModelProvider({ providerId: modelInfo.providerId })?.metadata.providerId,
  }
}

/** A send's context with what the middlewares have to know of the model and of the messages. */
export function buildModelContext({ extras, modelInfo, split, ...nodes }: ModelContextSources): ReplyContext {
  const { contextMessagesCount } = { ...modelInfo.modelParams, ...modelInfo.advancedModelParams }
  return {
    ...extras,
    ...nodes,
    modelContextMessageWindowCount: toNumber(contextMessagesCount),
    splitLanguageModelInfoMetadata: isSameModel(split.modelInfo, modelInfo) ? { ...split } : describeModel(modelInfo),
  }
}

/** Whether a persona comments without being asked. That answers no prompt of the user's. */
export const isComment = ({ personaContext, crewContext }: ExtraContext): boolean => Boolean(personaContext?.runAsAutoResponder && !crewContext)

/** Members of an independent crew keep to themselves, a persona that speaks alone only if it is set to. */
function keepsToItself({ crewContext, personaContext }: ExtraContext, isSetTo = false): boolean {
  return crewContext ? crewContext.contextMode === 'independent' && (personaContext?.runAsAutoResponder || isSetTo) : isSetTo
}

/** Isolated prompts and replies stay out of the context of others. */
export function visibilityOfUserMessage(extras: ExtraContext): MessageVisibility {
  return keepsToItself(extras, extras.personaContext?.hideAndIsolateSystemPrompt) ? 'isolatedContextHidden' : null
}
export function visibilityOfReply(extras: ExtraContext): MessageVisibility {
  return keepsToItself(extras, extras.personaContext?.isolateResponse) ? 'isolatedContext' : null
}
