/*
 * Sorts the entries of a turnstile into kinds and gives each kind an icon and a label key; what
 * kindOfStep returns is a key of STEP_KINDS.
 */
import type { TurnstileEntry, TurnstileMetaEntry } from '#ui/data/schema/turnstileEntries.ts'

/**
 * STEP_KINDS is a Record over this union, so a new meta type fails type checking until it has an
 * icon and a label.
 */
export type StepKind = 'message' | 'persona' | TurnstileMetaEntry['type']

/** With message keys, in the order in which an editor offers them. */
export const STEP_KINDS: Record<StepKind, { icon: string, label: string }> = {
  message: { icon: 'tabler:message', label: 'turnstileEditor.prompt' },
  c: { icon: 'tabler:player-track-next', label: 'turnstile.steps.continue' },
  r: { icon: 'tabler:refresh', label: 'turnstile.steps.regenerate' },
  persona: { icon: 'tabler:user-scan', label: 'turnstileEditor.persona' },
  cs: { icon: 'tabler:shield', label: 'contextShield.title' },
  css: { icon: 'tabler:shield-check-filled', label: 'contextShield.contextShieldWithSummary' },
  if: { icon: 'tabler:git-branch', label: 'turnstile.steps.conditional' },
  loopStart: { icon: 'tabler:repeat', label: 'turnstile.steps.loopStart' },
  loopEnd: { icon: 'tabler:corner-down-left', label: 'turnstile.steps.loopEnd' },
  checkpoint: { icon: 'tabler:flag-check', label: 'turnstile.steps.checkpoint' },
}

export function kindOfStep(entry: TurnstileEntry): StepKind {
  if (entry.isMeta)
    return entry.type
  // Only undefined means that there is no persona; an empty personaId still gives 'persona'.
  return entry.personaId === undefined ? 'message' : 'persona'
}
