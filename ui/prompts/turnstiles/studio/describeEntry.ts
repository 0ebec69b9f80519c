/*
 * Gives one text for a step, where its own prompt or checkpoint message goes before a general
 * translated description.
 */
import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import { t } from '#ui/core/i18n/i18n.ts'

/** What a step does, for those who decide whether to install it. */
export function describeEntry(entry: TurnstileEntry): string {
  const text = (key: string, count = 1) => t(`turnstileStudio.preview.${key}`, { count }, count)
  if (!entry.isMeta)
    return entry.prompt || text(entry.personaId === undefined ? 'turnstileStep' : 'personaHandoff')
  switch (entry.type) {
    case 'if': return text('conditionDescription')
    // A limit of 0 reads like a missing one; a limit of 5 is named in the text as its count.
    case 'loopStart': return entry.maxIterations ? text('loopStartWithLimit', entry.maxIterations) : text('loopStartDescription')
    case 'loopEnd': return text('loopEndDescription')
    case 'checkpoint': return entry.checkpointMessage || text('checkpointDescription')
    default: return text('repeatDescription', entry.repeat)
  }
}
