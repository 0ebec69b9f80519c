/*
 * Digs the first readable text out of whatever a model call failed with, words it for the user and
 * judges whether another try may help. A reason attached to the error goes before guesses from its
 * text, except that a cancelled run and an overfull context are looked for first. Without a
 * reason, patterns over the provider's words choose the message, and their order counts because
 * one text can match several.
 */
import type { ModelCallError, RefusalReason } from '../call/refusals/describeModelError.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatSentences } from '#ui/core/i18n/languageFormats.ts'

const TEXT_FIELDS = ['message', 'error', 'errorMessage', 'error_message', 'reason', 'code']

/** The first text in whatever a call failed with. */
function extractModelErrorText(value: unknown): string | undefined {
  if (typeof value === 'string')
    return value.trim() || undefined
  if (typeof value !== 'object' || value === null || Array.isArray(value))
    return undefined
  const fields = value as Record<string, unknown>
  const text = TEXT_FIELDS.map(name => fields[name]).find(field => typeof field === 'string' && field.trim()) as string | undefined
  // An object whose `error` is itself an object is searched again, so `{ error: { message:
  // 'Invalid API key' } }` gives `Invalid API key`. An Error is not searched any deeper.
  return text?.trim() ?? (value instanceof Error ? undefined : extractModelErrorText(fields.error))
}

export function formatModelAccessErrorMessage(error: unknown): string {
  const text = (extractModelErrorText(error) ?? '').replace(/\s+/g, ' ')
  const said = text && !/[.!?]$/.test(text) ? `${text}.` : text
  return formatSentences([t('oneShot.cannotUseModel'), said, t('oneShot.checkAccess')])
}

const isCancelled = (text: string) => /\babort(?:ed)?\b|cancell?ed by|operation was cancell?ed/i.test(text)
export function isOverContext(text: string) {
  return /context.{0,20}(?:length|window|limit|size)|maximum context|too many tokens|prompt is too long|input.{0,20}too long|input token count.{0,20}exceeds/i.test(text)
}
function isRefused(text: string) {
  return /\b(?:401|402|403|429)\b|unauthori[sz]ed|forbidden|permission|api key|invalid.{0,10}(?:key|token)|credits?\b|quota|billing|rate.?limit|too many requests/i
    .test(text)
}
const isTimeout = (text: string) => /time[d-]?\s?out|took too long|deadline/i.test(text)
const isUnreachable = (text: string) => /ECONNREFUSED|ENOTFOUND|failed to fetch|network error|could not be reached/i.test(text)
const isNoModel = (text: string) => /model.{0,30}(?:not found|does not exist|not available)/i.test(text)

const reasonOf = (error: unknown) => (error as ModelCallError | undefined)?.reason
const PASSING: RefusalReason[] = ['unavailable', 'busy', 'unreadable', 'brokenOff']

/** Another try may succeed. Where no reason is known, the provider's own words tell. */
export function isTransientModelError(error: unknown): boolean {
  const reason = reasonOf(error)
  // A known reason decides alone: `noCredit` gives false even where the text says "Try again
  // later", which the pattern would take for a passing failure.
  return reason
    ? PASSING.includes(reason)
    : /\b(?:500|502|503|504|529)\b|overloaded|temporar(?:y|ily)|unavailable|try again|ECONNRESET|socket hang up/i.test(extractModelErrorText(error) ?? '')
}

interface FailedRun { errorMessage: unknown, contextLimitMessage: string, tooSlowMessage: string, fallbackMessage: string }
interface ModelErrorPresentation { message: string, severity: 'error' | 'warn' }

/** How a failed run in the background is told to the user. */
export function formatModelErrorMessage({ errorMessage, contextLimitMessage, tooSlowMessage, fallbackMessage }: FailedRun): ModelErrorPresentation {
  const text = extractModelErrorText(errorMessage) ?? ''
  const shown = (message: string, severity: 'error' | 'warn' = 'error') => ({ message, severity })
  // This stands first so that a cancelled run gives the caller's fallback and not the wording of
  // the abort.
  if (isCancelled(text))
    return shown(fallbackMessage)
  if (isOverContext(text))
    return shown(contextLimitMessage, 'warn')
  // An error with a reason keeps its own text; the patterns below could replace it with a more
  // general message.
  if (reasonOf(errorMessage))
    return shown(text)
  if (isNoModel(text))
    return shown(t('oneShot.noSuchModel', { said: text }))
  if (isUnreachable(text))
    return shown(t('oneShot.unreachable'))
  if (isRefused(text))
    return shown(formatModelAccessErrorMessage(''))
  if (isTimeout(text))
    return shown(tooSlowMessage)
  // No reason is left to consider here, so the text is enough. An empty one matches no pattern and
  // ends at the fallback.
  return shown(isTransientModelError(text) ? t('oneShot.tryAgain') : text || fallbackMessage)
}
