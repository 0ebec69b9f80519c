/*
 * Turns a time in milliseconds into a translated label, with a fixed wording for short or unknown
 * times.
 */
import { t } from '#ui/core/i18n/i18n.ts'

const BRIEF_SECONDS = 5

function durationText(time: number): string {
  const hours = Math.floor(time / 3600)
  const minutes = Math.floor(time % 3600 / 60)
  // Rounded only after the minutes were cut off, so 59.6 gives 0 minutes and 60 seconds.
  const seconds = Math.round(time % 60)
  if (hours > 0)
    return t('reasoning.hoursAndMinutes', { hours, minutes })
  return minutes > 0 ? t('reasoning.minutesAndSeconds', { minutes, seconds }) : t('reasoning.secondsOnly', { seconds })
}

/** How long a model thought before it answered. */
export function reasoningLabel(milliseconds: number | null | undefined): string {
  const seconds = (milliseconds ?? 0) / 1000
  // Compares the unrounded seconds: 4999 ms is still brief, though it would round to 5.
  return seconds < BRIEF_SECONDS ? t('reasoning.ponderedBriefly') : t('reasoning.ponderedFor', { time: durationText(seconds) })
}
