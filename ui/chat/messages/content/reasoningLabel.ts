import { t } from '#ui/core/i18n/i18n.ts'

const BRIEF_SECONDS = 5

function durationText(seconds: number): string {
  const hours = Math.floor(seconds / 3600)
  const minutes = Math.floor(seconds % 3600 / 60)
  const rest = Math.round(seconds % 60)
  if (hours > 0)
    return `${hours}h ${minutes}m`
  return minutes > 0 ? `${minutes}m ${rest}s` : `${rest} ${t('reasoning.seconds')}`
}

/** How long a model thought before it answered. */
export function reasoningLabel(milliseconds: number | null | undefined): string {
  const seconds = (milliseconds ?? 0) / 1000
  return seconds < BRIEF_SECONDS ? t('reasoning.ponderedBriefly') : t('reasoning.ponderedFor', { time: durationText(seconds) })
}
