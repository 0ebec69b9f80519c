/*
 * Turns the state of an install job into one translated line. The phase picks the text; the amount
 * is worked out beforehand, as both a paused and a running download show it. Parts that are
 * missing are filtered out before the rest is joined.
 */
import type { InstallJob } from '../../jobs/installJobsStore.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatByteSize } from '#ui/core/i18n/languageFormats.ts'
import { engineLooks } from '../../engineLooks.ts'

const TEXTS = 'modelHub.localModels.job'
const HOUR = 3600

function timeLeft(seconds: number): string {
  // Minutes are used below two hours: 5400 s give 90 minutes, 7200 s give 2 hours.
  if (seconds < 60)
    return t(`${TEXTS}.lessThanAMinute`)
  return seconds < 2 * HOUR ? t(`${TEXTS}.minutesLeft`, { count: Math.round(seconds / 60) }) : t(`${TEXTS}.hoursLeft`, { count: Math.round(seconds / HOUR) })
}

/** "8.7 of 14.0 GB": the unit once, where both have the same. */
function amountOf(done: number, total: number): string {
  const whole = formatByteSize(total)
  const part = formatByteSize(done)
  // The unit is taken with the space before it, so " B" is not found at the end of "8.7 GB".
  const [unit = ''] = /\s\S+$/.exec(whole) ?? []
  return t(`${TEXTS}.amount`, { done: part.endsWith(unit) ? part.slice(0, part.length - unit.length) : part, total: whole })
}

/** One line on what is happening: amounts while bytes come, else the step. */
export function describeJob({ phase, engine, bytesDownloaded = 0, bytesTotal, etaSeconds, errorMessage }: InstallJob): string {
  // A total that is missing or 0 gives no amount, and a download then reads as being prepared.
  const amount = bytesTotal ? amountOf(bytesDownloaded, bytesTotal) : undefined
  switch (phase) {
    case 'settingUpService': return t(`${TEXTS}.settingUp`, { engine: engineLooks[engine].label })
    case 'startingService': return t(`${TEXTS}.starting`, { engine: engineLooks[engine].label })
    case 'error': return t(`${TEXTS}.failed`, { reason: translateDesktopError(errorMessage ?? '') })
    case 'paused': return [t(`${TEXTS}.paused`), amount].filter(Boolean).join(' · ')
    case 'downloading': return amount ? [amount, etaSeconds !== undefined && timeLeft(etaSeconds)].filter(Boolean).join(' · ') : t(`${TEXTS}.preparing`)
    default: return t(`${TEXTS}.${phase}`)
  }
}
