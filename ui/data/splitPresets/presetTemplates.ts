import type { SplitPresetTemplate } from '../schema/splitPresets.ts'
import { generateId } from '#ui/core/generateId.ts'
import { copyRecord } from '#ui/core/json.ts'
import { withoutDynamicSelection } from '../projects/dynamicSelection.ts'

/** A template that can be told from the others of its preset. */
export type IdentifiedTemplate = SplitPresetTemplate & { id: string }

/** The templates of a stored preset as copies, each with an id of its own. */
export function normalizeSplitPresetTemplates(stored: unknown): IdentifiedTemplate[] {
  const taken = new Set<string>()
  const templates = (Array.isArray(stored) ? stored : []).filter((template): template is SplitPresetTemplate =>
    typeof template === 'object' && template !== null,
  )
  return copyRecord(templates).map((template) => {
    const id = template.id && !taken.has(template.id) ? template.id : generateId()
    taken.add(id)
    return { ...template, id, syncState: template.syncState ?? true }
  })
}

/** Leaves out what chooses from the library by itself, for a workspace with another library. */
export function withoutLibrary<T extends SplitPresetTemplate>({ extras, turnstileEntries, ...template }: T) {
  return {
    ...template,
    ...extras && { extras: withoutDynamicSelection(extras) },
    ...turnstileEntries && { turnstileEntries: turnstileEntries.map(withoutDynamicSelection) },
  }
}

/** For another split of the same preset. What belongs to the whole conversation stays with the original. */
export function cloneSplitPresetTemplate({ conversationShadowPersonaSettings, ...template }: SplitPresetTemplate): IdentifiedTemplate {
  return { ...copyRecord(template), id: generateId(), sourceSplitId: generateId() }
}

/** What the removed template says of the whole conversation goes to the first that remains. */
export function removeSplitPresetTemplate<T extends SplitPresetTemplate>({ templates, id }: { templates: readonly T[], id: string }): T[] {
  const ofConversation = templates.find(template => template.id === id)?.conversationShadowPersonaSettings
  const [first, ...others] = templates.filter(template => template.id !== id)
  if (!first)
    return []
  const isOrphaned = ofConversation && ![first, ...others].some(template => template.conversationShadowPersonaSettings)
  return [isOrphaned ? { ...first, conversationShadowPersonaSettings: copyRecord(ofConversation) } : first, ...others]
}
