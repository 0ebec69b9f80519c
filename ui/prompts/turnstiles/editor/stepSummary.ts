/*
 * Describes a step draft in a few translated words, without changing it. `summarizeStep` picks the
 * texts by kind and has conditions and branches worded by `describeCondition` and
 * `describeAction`. `contextOfStep` works separately and counts what goes along with a prompt.
 */
import type { StepDraft } from './stepDraft.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { hasDynamicSelection } from '#ui/data/projects/dynamicSelection.ts'
import { plainLabel } from '../../steps/labels.ts'

const PATTERN_LENGTH = 70
const MESSAGE_LENGTH = 30

/**
 * The dots come on top of the length, so a cut pattern takes up 73 characters.
 */
const cut = (text: string, length: number): string => text.length > length ? `${text.slice(0, length)}...` : text
const text = (key: string): string => t(`turnstileEditor.${key}`)

function describeCondition({ target, kind, pattern, caseSensitive }: StepDraft['condition']): string {
  // The trimming is for display only, as the stored pattern keeps its blanks. A blank pattern ends
  // up as an empty text here, and the placeholder takes its place.
  const shown = cut(pattern.trim(), PATTERN_LENGTH) || text('emptyPattern')
  const condition = t('turnstileEditor.summary.condition', { target: text(`summary.targets.${target}`), kind: text(`summary.kinds.${kind}`), pattern: shown })
  return caseSensitive ? t('noted', { text: condition, note: text('summary.caseSensitive') }) : condition
}

function describeAction(action: StepDraft['onPass'], { skipCount, gotoLabel }: StepDraft): string {
  // Only a count above 1 is named. Skipping a single step falls through to the plain name of the
  // action.
  if (action === 'skipNext' && skipCount > 1)
    return t('turnstileEditor.summary.skipNext', { count: skipCount })
  // Without a label the plain name of the action is shown too, rather than a bare '#'.
  return action === 'gotoLabel' && gotoLabel.trim() ? t('turnstileEditor.summary.gotoLabel', { label: showLabel(gotoLabel) }) : text(`actions.${action}`)
}

/**
 * 'end' and ' #end' look the same here, because `plainLabel` brings both to one form before the
 * '#' is added.
 */
export const showLabel = (label: string): string => `#${plainLabel(label)}`

/** What stands behind a step's name in a list, and the line below it. */
export function summarizeStep(step: StepDraft): { title: string, detail: string } {
  // An empty title or detail means that there is nothing to tell.
  switch (step.kind) {
    case 'if':
      return {
        title: describeCondition(step.condition),
        detail: (['onPass', 'onFail'] as const).map(when => t('labelled', { label: text(when), value: describeAction(step[when], step) })).join(' · '),
      }
    case 'loopStart':
      // A loop without a name gets an empty title instead of a lone '(3×)'. The exit is mentioned
      // only if it has a pattern, just as it is stored only then.
      return {
        title: step.loopId && `${step.loopId} (${step.maxIterations}×)`,
        detail: step.hasExitCondition && step.exitCondition.pattern.trim()
          ? t('labelled', { label: text('hasExitCondition'), value: describeCondition(step.exitCondition) })
          : '',
      }
    case 'loopEnd':
      return { title: step.loopId, detail: '' }
    case 'checkpoint':
      return { title: cut(step.checkpointMessage.trim(), MESSAGE_LENGTH), detail: formatList(step.promptForVariables) }
    case 'persona':
      return { title: '', detail: step.prompt }
    case 'message':
      return { title: '', detail: '' }
    default:
      // A repeat of 3 shows as '3×', while a single run is not mentioned.
      return { title: step.repeat > 1 ? `${step.repeat}×` : '', detail: '' }
  }
}

/** What is sent with a prompt, how much of it, and the composer's control that chooses it. `isDynamic`: the model may also look into folders by itself. */
export function contextOfStep(
  { partialSelectableAttachments, partialAttachmentsStudioDynamicSelection, partialRTDInfo, partialToolsetsInfo, partialLiveContextsInfo }: StepDraft,
) {
  // Attachments that are listed but not selected do not count, and null counts as 0.
  const fileCount = partialSelectableAttachments?.filter(({ isSelected }) => isSelected).length ?? 0
  // Web search counts as 1 when it is on. Toolsets and live contexts share one control, so two of
  // the first and one of the second give 3.
  const context = [
    {
      addOnId: 'attachment',
      icon: 'tabler:paperclip',
      label: 'attachments.title',
      count: fileCount,
      isDynamic: hasDynamicSelection(partialAttachmentsStudioDynamicSelection),
    },
    { addOnId: 'rtd', icon: 'tabler:world', label: 'rtd.title', count: partialRTDInfo?.isEnabled ? 1 : 0 },
    {
      addOnId: 'toolsets',
      icon: 'tabler:tools',
      label: 'toolbox.picker.title',
      count: (partialToolsetsInfo?.toolsetIds.length ?? 0) + (partialLiveContextsInfo?.liveContextIds.length ?? 0),
    },
  ]
  // `isDynamic` is set for attachments only and false elsewhere. It goes into `isChosen` and is
  // not returned itself, so attachments can be chosen with a count of 0.
  return context.map(({ isDynamic = false, ...entry }) => ({ ...entry, isChosen: entry.count > 0 || isDynamic }))
}
