import type { ModelPurpose, ModelPurposes } from '#ui/data/schema/modelInfo.ts'
import { isRecord } from '#shared/isRecord.ts'
import { ALL_PURPOSES } from '../purposes/modelPurposes.ts'

/** One model as some vendor's list describes it: nothing about it is certain. */
export type ListedModel = Record<string, unknown>

export function recordIn(model: unknown, key: string): ListedModel {
  const value = isRecord(model) ? model[key] : undefined
  return isRecord(value) ? value : {}
}

/** The records of the first key that holds a list. */
export function listIn(answer: unknown, ...keys: string[]): ListedModel[] | undefined {
  const lists = isRecord(answer) ? keys.map(key => answer[key]) : []
  return lists.find(Array.isArray)?.filter(isRecord)
}

/** The first of the named members that is a text with something in it. */
export function textIn(model: ListedModel, ...keys: string[]): string | undefined {
  return keys.map(key => model[key]).find((value): value is string => typeof value === 'string' && value.trim() !== '')
}

/** A label is shown in one line, and tabs part the columns of lists. */
export const labelOf = (model: ListedModel, keys: string[], id: string): string => (textIn(model, ...keys) ?? id).replaceAll('\t', '')

export function textsIn(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item): item is string => typeof item === 'string') : []
}

const purposeNames = new Set<string>(ALL_PURPOSES)

export function purposesIn(value: unknown): ModelPurposes {
  const named = Object.entries(isRecord(value) ? value : {}).filter(([name, isTrue]) => purposeNames.has(name) && typeof isTrue === 'boolean')
  return Object.fromEntries(named) as ModelPurposes
}

/** Takes every purpose that one of the two has. */
export function combinePurposes(one: ModelPurposes = {}, other: ModelPurposes = {}): ModelPurposes {
  const names = new Set([...Object.keys(one), ...Object.keys(other)]) as Set<ModelPurpose>
  return Object.fromEntries([...names].map(name => [name, Boolean(one[name] || other[name])]))
}

const SIZE_KEYS = ['maxContextSize', 'max_context_size', 'contextLength', 'context_length', 'max_context_length', 'n_ctx', 'n_ctx_train', 'ctx_size']

function toContextSize(value: unknown): number | undefined {
  const size = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof size === 'number' && Number.isFinite(size) && size >= 1 ? Math.floor(size) : undefined
}

/** A router of llama.cpp tells the size among the arguments that it starts a model with. */
function sizeInArguments({ args }: ListedModel): number | undefined {
  const words = textsIn(args)
  const position = words.findIndex(word => word === '--ctx-size' || word === '-c')
  return position < 0 ? undefined : toContextSize(words[position + 1])
}

/** How many tokens a listed model takes, wherever its server says so. */
export function contextSizeFromModelMetadata(model: ListedModel): number | undefined {
  const places = [model, ...['status', 'meta', 'metadata', 'model_info', 'default_generation_settings'].map(key => recordIn(model, key))]
  return sizeInArguments(recordIn(model, 'status'))
    ?? places.flatMap(place => SIZE_KEYS.map(key => toContextSize(place[key]))).find(size => size !== undefined)
}
