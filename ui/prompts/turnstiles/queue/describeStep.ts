import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import { t } from '#ui/core/i18n/i18n.ts'

const metaSteps = {
  c: { icon: 'tabler:player-track-next', label: 'turnstile.steps.continue' },
  r: { icon: 'tabler:refresh', label: 'turnstile.steps.regenerate' },
  cs: { icon: 'tabler:shield', label: 'contextShield.title' },
  css: { icon: 'tabler:shield-half', label: 'contextShield.contextShieldWithSummary' },
  if: { icon: 'tabler:arrows-split-2', label: 'turnstile.steps.conditional' },
  loopStart: { icon: 'tabler:repeat', label: 'turnstile.steps.loopStart' },
  loopEnd: { icon: 'tabler:repeat-off', label: 'turnstile.steps.loopEnd' },
  checkpoint: { icon: 'tabler:flag', label: 'turnstile.steps.checkpoint' },
}

/** One line for a list of steps. */
export function describeStep(entry: TurnstileEntry): { icon: string, text: string } {
  if (!entry.isMeta)
    return { icon: entry.personaId ? 'tabler:user-scan' : 'tabler:message', text: entry.prompt?.trim() || t('turnstile.emptyPrompt') }
  const { icon, label } = metaSteps[entry.type]
  const detail = 'loopId' in entry ? entry.loopId : 'checkpointMessage' in entry ? entry.checkpointMessage : undefined
  const repeat = 'repeat' in entry && (entry.repeat ?? 1) > 1 ? ` × ${entry.repeat}` : ''
  return { icon, text: `${t(label)}${repeat}${detail ? `: ${detail}` : ''}` }
}
