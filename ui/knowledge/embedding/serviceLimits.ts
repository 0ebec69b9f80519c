import type { ModelCallError } from '#ui/models/call/describeModelError.ts'
import { secondsToWait } from '#ui/models/call/describeModelError.ts'

type Refusal = Partial<ModelCallError> & { responseHeaders?: Record<string, string> }

const USED_UP = /per ?day|daily|insufficient_quota/i

/** Nothing more goes today, or before somebody pays: waiting does not help. */
export function isQuotaUsedUp(error: unknown): boolean {
  const { statusCode, message, responseBody } = error as Refusal
  return statusCode === 402 || (statusCode === 429 && USED_UP.test(`${message} ${responseBody}`))
}

/** When a busy service wants to be asked again, if it says so: some in a header, others in their answer. */
export function wishedDelayOf(error: unknown): number | undefined {
  const { responseBody = '', responseHeaders } = error as Refusal
  const seconds = /"retryDelay":\s*"([\d.]+)s"/.exec(responseBody)?.[1] ?? secondsToWait(responseHeaders?.['retry-after'])
  return seconds === undefined ? undefined : Number(seconds) * 1000
}
