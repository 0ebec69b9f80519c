import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { shallowReactive } from 'vue'
import { untilUnlocked } from '#ui/models/registry/untilUnlocked.ts'

export type DescribingOutcome = 'processed' | 'failed' | 'skipped'

/** An attachment that takes so much longer than the others is put off: some files make a model hang. */
const PATIENCE = { times: 10, leastMs: 20_000 }

/** What has yet to be described, by id. */
const waiting = shallowReactive(new Map<string, AbortController>())

export const isBeingDescribed = (attachmentId: string): boolean => waiting.has(attachmentId)
/** The other attachments are still described. */
export function leaveUndescribed(attachmentId: string): void {
  waiting.get(attachmentId)?.abort()
  waiting.delete(attachmentId)
}

/** Works through attachments, one after the other. Each can be left out; the signal ends all. */
export async function describeInTurn(
  attachments: readonly AttachmentRow[],
  signal: AbortSignal,
  describe: (attachment: AttachmentRow, signal: AbortSignal) => Promise<DescribingOutcome>,
  onOutcome: (outcome: DescribingOutcome) => void,
): Promise<void> {
  const queue = attachments.map((attachment) => {
    const controller = new AbortController()
    waiting.set(attachment.id, controller)
    return { attachment, leftOut: controller.signal }
  })
  let longestMs = 0
  // Slow attachments are put at the queue's end meanwhile.
  for (const [index, { attachment, leftOut }] of queue.entries()) {
    const given = AbortSignal.any([signal, leftOut])
    const canAsk = await untilUnlocked(given).then(() => !given.aborted, () => false)
    const holdsUpOthers = longestMs > 0 && index < attachments.length - 1
    const patience = holdsUpOthers ? AbortSignal.timeout(Math.max(PATIENCE.leastMs, PATIENCE.times * longestMs)) : undefined
    const begin = performance.now()
    const outcome = canAsk ? await describe(attachment, patience ? AbortSignal.any([given, patience]) : given) : 'skipped'
    if (outcome === 'skipped' && patience?.aborted && !given.aborted) {
      queue.push({ attachment, leftOut })
      continue
    }
    if (outcome === 'processed')
      longestMs = Math.max(longestMs, performance.now() - begin)
    waiting.delete(attachment.id)
    onOutcome(outcome)
  }
}
