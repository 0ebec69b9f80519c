import type { PersonaContext } from '#ui/data/schema/messageExtras.ts'
import type { FewShotPrompt } from '#ui/data/schema/personaRecords.ts'
import type { PersonaRow } from '#ui/data/schema/schema.ts'
import type { DynamicAttachmentSelection, SystemPrompt } from '#ui/data/schema/selections.ts'
import type { CrewContext, ExtraContext } from '../../request/requestContext.ts'
import type { Crew, SplitPersona } from './personaAnswers.ts'
import { ASSISTANT_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { mergeDynamicSelections } from '#ui/data/projects/dynamicSelection.ts'
import { buildCrewModeBackgroundPrompt } from '#ui/models/prompts/promptBuilders.ts'
import { mergeAttachments } from '../../session/mergeAttachments.ts'
import { firstChosen } from '../../split/findChosenModel.ts'
import { joinKnowledgeStacks, joinLiveContexts } from '../joinedChoices.ts'

const BLANK_LINE = '\n\n'

export const dynamicSelectionOf = ({ extras }: PersonaRow) => extras?.attachmentsStudioDynamicSelection as DynamicAttachmentSelection | undefined

/** Without those that were taken out of the persona, which its row still names. */
export function filesOfPersona({ partialSelectableAttachments }: PersonaRow) {
  return partialSelectableAttachments?.filter(({ isSelected }) => isSelected !== false) ?? []
}

export const modelOfPersona = ({ modelInfoOverride, partialModelInfo }: SplitPersona) => firstChosen(modelInfoOverride, partialModelInfo)

/** The model of the first member that has one of its own. */
export const modelOfCrew = ({ personas }: Crew) => personas.map(({ persona }) => modelOfPersona(persona)).find(Boolean)

/** Names the persona of a message, with the limits of its context. */
export function personaContextOf({ id, name, extras }: PersonaRow, changes: Partial<PersonaContext> = {}): PersonaContext {
  return {
    id,
    name,
    contextMessagesCount: Number(extras?.contextMessagesCount) || 0,
    isolateResponse: extras?.isolateResponse === true || undefined,
    ...changes,
  }
}

/** How many messages a persona gets: earlier ones as set, and the question. */
export const messageWindowOf = ({ contextMessagesCount }: PersonaContext): number | undefined => contextMessagesCount ? contextMessagesCount + 1 : undefined

/** A persona's text with the split's own. One that is already in it is not added again. */
export function mergeSystemPrompts(own: string, { text, mode = 'append' }: SystemPrompt): string {
  if (mode === 'replace' || !own.trim())
    return text
  if (own.includes(text))
    return own
  return mode === 'prepend' ? text + BLANK_LINE + own : own + BLANK_LINE + text
}

/** A persona's written examples. Its editor also keeps a question that has no answer yet, which a model would take for a part of the prompt. */
export function examplesOf({ fewShotPrompts }: PersonaRow): FewShotPrompt[] {
  const isWritten = (example?: FewShotPrompt) => Boolean(example?.text.trim())
  return (fewShotPrompts ?? []).filter((example, index, all) => isWritten(example) && (example.type === ASSISTANT_ROLE || isWritten(all[index + 1])))
}

/** The persona's own choices come before those of the request, such as a turnstile's step, and both before those of the split. */
export async function applyPersonaSendSettings<T extends ExtraContext>(persona: PersonaRow, extras: T): Promise<T> {
  const { partialRTDInfo, partialToolsetsInfo, partialKnowledgeStacksInfo, partialLiveContextsInfo } = persona
  const { toolsContext, knowledgeStacksContext, liveContextsContext } = extras
  const examples = examplesOf(persona)
  const selection = dynamicSelectionOf(persona)
  return {
    ...extras,
    // A persona also stores what was switched off or taken out again: the split's own choice then counts.
    ...partialRTDInfo?.isEnabled && { rtdContext: { ...extras.rtdContext, rtdInfo: partialRTDInfo } },
    ...partialToolsetsInfo?.toolsetIds.length && {
      toolsContext: { ...toolsContext, toolsetsInfo: { toolsetIds: [...partialToolsetsInfo.toolsetIds, ...toolsContext?.toolsetsInfo?.toolsetIds ?? []] } },
    },
    ...partialKnowledgeStacksInfo?.knowledgeStackIds.length && {
      knowledgeStacksContext: {
        ...knowledgeStacksContext,
        knowledgeStacksInfo: await joinKnowledgeStacks(partialKnowledgeStacksInfo, knowledgeStacksContext?.knowledgeStacksInfo),
      },
    },
    ...partialLiveContextsInfo?.liveContextIds.length && {
      liveContextsContext: { ...liveContextsContext, ...joinLiveContexts(partialLiveContextsInfo, liveContextsContext?.liveContextsInfo) },
    },
    ...selection && {
      attachmentsContext: {
        ...extras.attachmentsContext,
        dynamicSelection: mergeDynamicSelections({
          inheritedSelection: selection,
          localSelection: extras.attachmentsContext?.dynamicSelection,
        }),
      },
    },
    ...examples.length > 0 && { personaFewShotPrompts: examples },
  }
}

/** What a persona adds to a request, beside the split's own system prompt. */
export function extrasOfPersona(persona: PersonaRow, ownPrompt: string, extras: ExtraContext = {}): Promise<ExtraContext> {
  const { systemPrompt } = persona
  return applyPersonaSendSettings(persona, {
    ...extras,
    attachmentsContext: { ...extras.attachmentsContext, attachments: mergeAttachments(extras.attachmentsContext?.attachments, filesOfPersona(persona)) },
    // An earlier answer of the persona has left its text in the split's own prompt.
    promptContext: {
      systemPrompt: !systemPrompt?.text || (systemPrompt.mode !== 'replace' && ownPrompt.includes(systemPrompt.text))
        ? undefined
        : { mode: 'append', ...systemPrompt },
      existingSystemPromptText: ownPrompt,
    },
  })
}

/** What a persona is told when it answers as one of a crew. */
export async function buildCrewSystemPrompt(
  persona: PersonaRow,
  { contextMode, members, splitPrompt }: { contextMode: CrewContext['contextMode'], members: SplitPersona[], splitPrompt: string },
): Promise<string> {
  const { text: own = '', mode = 'append' } = persona.systemPrompt ?? {}
  const merged = contextMode === 'contextual' && own && splitPrompt && mode !== 'replace'
    ? (mode === 'prepend' ? [own, splitPrompt] : [splitPrompt, own]).join(BLANK_LINE)
    : own || splitPrompt
  const name = persona.name.trim()
  const names = [...new Set(members.map(member => member.name.trim()).filter(Boolean))]
  const background = await buildCrewModeBackgroundPrompt({
    currentPersonaName: name || persona.name,
    crewPersonaNames: !name || names.includes(name) ? names : [name, ...names],
  })
  return [merged, background].filter(Boolean).join(BLANK_LINE)
}
