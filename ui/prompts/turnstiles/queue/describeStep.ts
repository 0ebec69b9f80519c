/*
 * Takes icon and label from the kind of the step, then shows a prompt step by its own text and a
 * meta step by its translated label and details.
 */
import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { kindOfStep, STEP_KINDS } from '../../steps/stepKinds.ts'

/** One line for a list of steps. */
export function describeStep(entry: TurnstileEntry): { icon: string, text: string } {
  const { icon, label } = STEP_KINDS[kindOfStep(entry)]
  if (!entry.isMeta)
    return { icon, text: entry.prompt?.trim() || t('turnstile.emptyPrompt') }
  const detail = 'loopId' in entry ? entry.loopId : 'checkpointMessage' in entry ? entry.checkpointMessage : undefined
  // A repeat of 3 adds " × 3"; 1 or none adds nothing.
  const repeat = 'repeat' in entry && (entry.repeat ?? 1) > 1 ? ` × ${entry.repeat}` : ''
  const text = t(label) + repeat
  return { icon, text: detail ? t('labelled', { label: text, value: detail }) : text }
}
