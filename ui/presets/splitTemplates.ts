/*
 * Translates between the splits of a conversation and the templates of a preset. `toTemplate`
 * takes an open split apart into a template, `keepOptions` removes what the user does not want
 * stored, and `toPresetSplit` turns a template into the description from which a new split is
 * made. Both directions use `templateField`, so the names cannot drift apart, and both copy their
 * values, so a preset and a split never share an object.
 */
import type { ChatSplit } from '#ui/chat/session/chatSplit.ts'
import type { PresetSplit } from '#ui/chat/session/sessionAdditions.ts'
import type { SplitChoices } from '#ui/chat/split/splitChoices.ts'
import type { SplitPresetTemplate } from '#ui/data/schema/splitPresets.ts'
import type { IdentifiedTemplate } from '#ui/data/splitPresets/presetTemplates.ts'
import { useChatSplitOptions } from '#ui/chat/split/chatSplitOptions.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { useSplitSync } from '#ui/chat/split/useSplitSync.ts'
import { generateId } from '#ui/core/generateId.ts'
import { copyRecord } from '#ui/core/json.ts'
import { chosenExtras, SPLIT_CHOICES } from '#ui/data/schema/splitChoices.ts'
import { useUserPersonasStore } from '#ui/personas/users/userPersonasStore.ts'
import { useSplitTurnstileQueue } from '#ui/prompts/turnstiles/queue/splitQueues.ts'

/** Templates keep the split's choices under the same names, but for one. */
export const templateField = (choice: keyof SplitChoices): keyof SplitPresetTemplate => choice === 'attachments' ? 'selectableAttachments' : choice

/** A web search that is switched off is none. */
export function toStoredTemplate<T extends SplitPresetTemplate>(template: T): T {
  return {
    ...template,
    rtdInfo: template.rtdInfo?.isEnabled ? template.rtdInfo : null,
  }
}

/** A split of the open conversation, such that a new one can begin in the same way. */
export function toTemplate({ id, modelInfo, systemPrompt, extras, renderingProps, ...split }: ChatSplit): IdentifiedTemplate {
  const queue = useSplitTurnstileQueue(id)
  // Sending deselects each file: when none is selected, all are taken.
  const attachments = split.attachments?.some(({ isSelected }) => isSelected)
    ? split.attachments
    : split.attachments?.map(attachment => ({ ...attachment, isSelected: true }))
  // The template gets an id of its own, and `sourceSplitId` keeps the link to the split it came
  // from. `isUserNobody` is set only if a default user persona exists and the split has none;
  // otherwise it is undefined and says nothing.
  return copyRecord(toStoredTemplate({
    id: generateId(),
    sourceSplitId: id,
    modelInfo,
    // A new split has its project's system prompt, which is stored only with the first prompt.
    systemPrompt: systemPrompt ?? useChatSplitOptions(id).currentSystemPrompt,
    ...Object.fromEntries(SPLIT_CHOICES.map(choice => [templateField(choice), { ...split, attachments }[choice]])),
    isUserNobody: (!split.userPersonaInfo && useUserPersonasStore().defaultUserPersonaId !== null) || undefined,
    extras: chosenExtras(extras),
    splitSize: renderingProps.size,
    syncState: useSplitSync(id).isCurrentlySyncing.value,
    turnstileEntries: queue.allQueuedEntries.value.map(({ entry }) => entry),
    turnstileFallbackModelInfo: queue.fallbackModelInfoDefault.value,
    turnstileUserInputVariables: queue.variables.userInputVariables.value,
  }))
}

/** The parts of a split that a preset may leave out, each with its fields in templates and their extras. The model always stays. */
export const PRESET_OPTIONS = {
  systemPrompt: ['systemPrompt', 'promptBeforePersona'],
  attachments: ['selectableAttachments', 'attachmentsStudioDynamicSelection', 'attachmentsStudioDynamicSelectionOverridesProject'],
  webSearch: ['rtdInfo'],
  tools: ['toolsetsInfo', 'liveContextsInfo'],
  stacks: ['knowledgeStacksInfo'],
  speaker: ['personaInfo', 'crewInfo', 'promptBeforePersona'],
  turnstile: ['turnstileEntries', 'turnstileFallbackModelInfo', 'turnstileUserInputVariables'],
}
export type PresetOption = keyof typeof PRESET_OPTIONS

function without<T extends object>(record: T, names: readonly string[]): T {
  return Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name))) as T
}

/**
 * Fields that belong to no option, such as the model or the size, pass through. The names of
 * dropped fields are removed from the template and from its extras alike, because `PRESET_OPTIONS`
 * lists both kinds together.
 */
export function keepOptions(template: IdentifiedTemplate, kept: readonly PresetOption[]): IdentifiedTemplate {
  // A field listed under two options goes as soon as one of them is dropped: `promptBeforePersona`
  // stays only with both the system prompt and the speaker.
  const dropped = (Object.keys(PRESET_OPTIONS) as PresetOption[]).filter(option => !kept.includes(option)).flatMap(option => PRESET_OPTIONS[option])
  const { systemPrompt, extras } = template
  // Read before the extras are stripped, as it is needed for cutting the prompt. 'Be brief.\n\nI
  // am Ada.' without the joined 'I am Ada.' becomes 'Be brief.'; if nothing is left, the earlier
  // text is used.
  const before = extras?.promptBeforePersona
  // Without the persona, its text leaves the system prompt, too.
  const own = systemPrompt && before && !kept.includes('speaker')
    ? { ...systemPrompt, text: systemPrompt.text.replace(before.joined, () => '').trim() || before.text }
    : systemPrompt
  return without({ ...template, systemPrompt: own, extras: extras && without(extras, dropped) }, dropped)
}

/**
 * Missing values become null, so a new split gets an explicit answer for each choice. A missing
 * `syncState` means on, as it does when templates share values.
 */
export function toPresetSplit(template: SplitPresetTemplate): PresetSplit {
  const {
    modelInfo = null,
    systemPrompt = null,
    extras = null,
    userPrompt,
    splitSize,
    syncState = true,
    turnstileEntries,
    turnstileFallbackModelInfo,
    turnstileUserInputVariables,
  } = copyRecord(template)
  // One of the three is enough: a fallback model without any entries still has to reach the new
  // split's queue.
  const hasTurnstile = Boolean(turnstileEntries?.length || turnstileFallbackModelInfo || Object.keys(turnstileUserInputVariables ?? {}).length)
  return {
    attributes: {
      modelInfo,
      systemPrompt,
      extras,
      ...Object.fromEntries(SPLIT_CHOICES.map(choice => [choice, copyRecord(template[templateField(choice)]) ?? null])),
    },
    renderingProps: {
      isSyncOn: syncState,
      initialPrompt: userPrompt,
      presetFileIds: template.selectableAttachments?.map(({ id }) => id) ?? [],
      ...splitSize && { size: splitSize },
    },
    // Waits for the new split's id, under which its choices are found. Loading null marks the user
    // as nobody, or the default user persona would step in; a persona in the template takes
    // precedence.
    onMade: id => template.isUserNobody && !template.userPersonaInfo && void useSplitChoices(id).load('userPersonaInfo', null),
    turnstile: hasTurnstile
      ? { entries: turnstileEntries ?? [], fallbackModelInfo: turnstileFallbackModelInfo, userInputVariables: turnstileUserInputVariables ?? {} }
      : undefined,
  }
}
