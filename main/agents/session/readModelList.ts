/*
 * Makes settings out of a list of models that stands apart from the other settings. Entries are
 * read into one form and ids that contain a level are split; modelOptionOf then folds them into
 * one choice for each model, while reasoningOptionOf offers the levels of the current model. Both
 * read the payload independently, keep no state and give undefined when they find nothing, and
 * applyAnswer merges their results into the session's options.
 */
import type { ACPConfigOption, ACPConfigOptionChoice, ACPConfigValue } from '#shared/agents/configOptions.ts'
import type { Fields } from './readConfigOptions.ts'
import { parseLegacyCodexRuntimeModelId } from '#shared/agents/reasoningLevels.ts'
import { isRecord } from '#shared/isRecord.ts'
import { firstName, firstPresent, readConfigValue, trimmed } from './readConfigOptions.ts'

// Some agents list their models beside their settings, and name a model once for each reasoning level.

interface ListedModel {
  /** The model without its level. */
  model: ACPConfigValue
  level?: string
  name?: string
  description?: string
}

/**
 * 'A model. Thinks little' gives 'A model', without the full stop. If nothing stands before the
 * first break, the whole text is returned.
 */
const firstSentence = (text: string) => text.split('. ')[0]!.trim() || text

/**
 * 'm[high]' becomes model 'm' with level 'high'; a number, or an id without a level, stays whole.
 */
function split(value: ACPConfigValue): Pick<ListedModel, 'model' | 'level'> {
  const parts = typeof value === 'string' ? parseLegacyCodexRuntimeModelId(value) : undefined
  return parts?.reasoningValue ? { model: parts.normalizedModelId, level: parts.reasoningValue } : { model: value }
}

function readModel(entry: unknown): ListedModel | undefined {
  const fields: Fields = isRecord(entry) ? entry : { value: entry }
  // The first field present decides alone: if it holds an object, the entry is dropped even when a
  // later field could be read.
  const value = readConfigValue(firstPresent(fields.value, fields.id, fields.modelId, fields.model))
  return value == null ? undefined : { ...split(value), name: firstName(fields.name, fields.label), description: trimmed(fields.description) }
}

function readModels({ models }: Fields): ListedModel[] {
  const list = isRecord(models) ? models.availableModels : models
  return Array.isArray(list) ? list.map(readModel).filter(model => model !== undefined) : []
}

function readCurrentModel({ modelId, models, model }: Fields): ACPConfigValue | undefined {
  // The order is the precedence. Only undefined is passed over, so a null ends the search.
  const values = [
    modelId,
    isRecord(models) ? models.currentModelId : undefined,
    isRecord(model) ? firstPresent(model.value, model.id, model.modelId, model.model) : model,
  ]
  return values.map(readConfigValue).find(value => value !== undefined)
}

function choiceOf({ model, level, name, description }: ListedModel): ACPConfigOptionChoice {
  // Only a bracket at the very end goes, and only with a level: 'M (high)' becomes 'M'. If nothing
  // is left, the id serves as the name.
  const shownName = level ? name?.replace(/\s*\([^()]*\)$/, '') : name
  const shownDescription = level && description ? firstSentence(description) : description
  return { value: model, name: shownName || String(model), ...shownDescription && { description: shownDescription } }
}

/** The reasoning levels of one model. What is said of the model itself is left out. */
function choicesOfLevels(models: ListedModel[]): ACPConfigOptionChoice[] {
  // Needs at least one model, which both callers ensure. The first sentence of the first entry is
  // taken as being about the model, so 'A model. Thinks much' leaves 'Thinks much' for its level.
  const about = firstSentence(models[0]!.description ?? '')
  return models.map(({ level, description = '' }) => {
    const own = about && description.startsWith(about) ? description.slice(about.length).replace(/^[\s.]+/, '') || description : description
    return { value: level!, name: level!, ...own && { description: own } }
  })
}

const modelsWithLevels = (payload: Fields) => readModels(payload).filter(({ level }) => level)

/** An agent's list of models in the form of a setting, as other agents have it. */
export function modelOptionOf(payload: Fields): ACPConfigOption | undefined {
  // Of several entries for one model, the last gives the name and description, but the choice
  // keeps the place of the first.
  const choices = new Map(readModels(payload).map(model => [String(model.model), choiceOf(model)]))
  const levelsByModel = Map.groupBy(modelsWithLevels(payload), ({ model }) => String(model))
  const current = readCurrentModel(payload)
  if (choices.size === 0 && current === undefined)
    return undefined
  return {
    id: 'model',
    name: 'Model',
    category: 'model',
    type: 'select',
    ...current !== undefined && { currentValue: split(current).model },
    ...choices.size > 0 && { options: [...choices.values()] },
    ...levelsByModel.size > 0 && { levelsByModel: Object.fromEntries([...levelsByModel].map(([id, models]) => [id, choicesOfLevels(models)])) },
  }
}

/** The reasoning levels that the list names for the current model, as a setting of their own. */
export function reasoningOptionOf(payload: Fields): ACPConfigOption | undefined {
  const models = modelsWithLevels(payload)
  const current = readCurrentModel(payload)
  // Without a current model, the first model that has levels stands in, and no level is marked as
  // current.
  const { model, level }: Partial<ListedModel> = current === undefined ? { model: models[0]?.model } : split(current)
  const levels = models.filter(entry => entry.model === model)
  // A current model without levels gets no such setting, even if other models in the list have
  // some.
  if (levels.length === 0)
    return undefined
  return {
    id: 'reasoning_effort',
    name: 'Reasoning effort',
    category: 'thought_level',
    description: 'How much reasoning effort the model should use',
    type: 'select',
    ...current !== undefined && level && { currentValue: level },
    options: choicesOfLevels(levels),
  }
}
