import type { ModelCallError } from '#ui/models/call/refusals/describeModelError.ts'
import { reasonOfRefusal } from '#ui/models/call/refusals/describeModelError.ts'

const USED_UP = /per ?day|daily/i

/** Whether the service takes nothing more today, or before somebody pays: waiting does not help. */
export function isQuotaUsedUp(error: unknown): boolean {
  const { reason = reasonOfRefusal(error), statusCode, message, responseBody } = error as Partial<ModelCallError>
  return reason === 'noCredit' || (statusCode === 429 && USED_UP.test(`${message} ${responseBody}`))
}
