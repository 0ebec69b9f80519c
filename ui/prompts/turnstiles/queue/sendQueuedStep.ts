import type { MetaStep, TurnstileStep } from '#ui/chat/send/turnstileSteps.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import type { ErrorHandling, QueuedStep, QueueState, SendStep } from './queueState.ts'
import { until } from '@vueuse/core'
import { mergeAttachments } from '#ui/chat/session/mergeAttachments.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'

/** Why a step cannot begin. What goes wrong later is told by the split. */
export class ObstacleError extends Error {}

export function errorHandlingOf({ onErrorDefault }: QueueState, entry: TurnstileEntry): ErrorHandling {
  return ('onError' in entry && entry.onError) || onErrorDefault.value
}

/** The model that answers where another has failed. */
function fallbackOf({ fallbackModelInfoDefault }: QueueState, entry: TurnstileEntry) {
  return ('fallbackModelInfo' in entry && entry.fallbackModelInfo) || fallbackModelInfoDefault.value
}

function modelOf(queue: QueueState, entry: TurnstileEntry, isFallback: boolean): ModelInfo | null | undefined {
  const own = 'partialModelInfo' in entry ? entry.partialModelInfo : undefined
  return (isFallback ? fallbackOf(queue, entry) : own ?? queue.fallbackModelInfoDefault.value) ?? queue.defaultModel.value
}

async function requestOf(queue: QueueState, { entry, files, attempts, wasCutOff, hasFailed }: QueuedStep): Promise<TurnstileStep> {
  // `attemptStep` does all other kinds itself.
  if (entry.isMeta)
    return { isMeta: true, type: entry.type as MetaStep['type'] }
  const prompt = queue.fillIn(entry.prompt ?? '')
  const isFallback = attempts > 0 && errorHandlingOf(queue, entry) === 'fallbackModel'
  // The chat's own model must not get what is meant for that of a persona.
  const usesFallbackModel = isFallback && Boolean(fallbackOf(queue, entry))
  if (entry.personaId === undefined) {
    const model = modelOf(queue, entry, isFallback)
    // Without a model, the chat's own one answers, which may still be loading.
    const obstacle = model && !('sendAsRole' in entry && entry.sendAsRole) ? queue.findObstacle(model) : undefined
    if (obstacle)
      throw new ObstacleError(obstacle)
    return {
      snapshotArgs: {
        ...copyRecord(entry),
        prompt,
        partialModelInfo: model,
        partialSelectableAttachments: mergeAttachments(entry.partialSelectableAttachments, files),
      },
      usesFallbackModel,
      wasCutOff,
      hasFailed,
    }
  }
  const persona = await queue.findPersona(entry.personaId)
  if (!persona)
    throw new ObstacleError(t('turnstile.personaGone'))
  return { persona: usesFallbackModel ? { ...persona, modelInfoOverride: fallbackOf(queue, entry) } : persona, prompt, usesFallbackModel, wasCutOff, hasFailed }
}

/** Sends the composer's attachments with the first prompt of a run, as with a typed one. Answers whether the run goes on. */
async function takeFiles(queue: QueueState, step: QueuedStep, isCurrent: () => boolean): Promise<boolean> {
  const { entry, isLoaded } = step
  if (!queue.isStarting.value || entry.isMeta)
    return true
  if (isLoaded && entry.personaId === undefined && !entry.sendAsRole) {
    // Reading a file may take long. Stop, Pause and a look at another conversation end the run at once, and the files stay in the composer until it goes on.
    const isGoingOn = () => queue.state.value === 'running' && isCurrent() && !queue.isPausing.value
    const files = await Promise.race([queue.takeFiles(isGoingOn), until(isGoingOn).toBe(false).then(() => [])])
    if (files.length > 0)
      step.files = files
    if (!isGoingOn())
      return false
  }
  queue.isStarting.value = false
  return true
}

export const repeatsOf = (entry: TurnstileEntry): number => 'repeat' in entry ? entry.repeat ?? 1 : 1

/** Answers whether the step was done as often as it should be. */
export async function sendQueuedStep(queue: QueueState, step: QueuedStep, send: SendStep, isCurrent: () => boolean): Promise<boolean> {
  const { steps, variables } = queue
  const { entry } = step
  const repeat = repeatsOf(entry)
  // The queue may have been emptied meanwhile.
  const isQueued = () => steps.value.includes(step)
  async function takeOutput(output: string): Promise<void> {
    step.isUnread = true
    await queue.captureOutput(entry, output, isQueued)
    step.isUnread = undefined
  }

  // A new reply would cost money and be no easier to read.
  const unread = step.isUnread ? queue.readLastReply() : undefined
  if (unread !== undefined) {
    await takeOutput(unread)
    step.runs++
  }
  if (step.runs < repeat && !await takeFiles(queue, step, isCurrent))
    return false
  while (step.runs < repeat) {
    const request = await requestOf(queue, step)
    // Waits last, so that no other prompt is sent in between.
    await queue.untilFree()
    if (!isCurrent())
      return false
    let isStopped = false
    const output = await send(request, { onStopped: () => (isStopped = true) })
    step.wasCutOff = undefined
    if (isQueued()) {
      variables.trackLastMessages(request.isMeta || request.snapshotArgs?.sendAsRole ? undefined : (request.snapshotArgs ?? request).prompt, output)
      queue.lastReply.value = output ? { entry, text: output, answered: queue.findAnswered() } : undefined
      await takeOutput(output ?? '')
    }
    // A reply that was stopped before its first word does not count: the next step could not work with it.
    if (output || !isStopped)
      step.runs++
    else
      step.wasCutOff = true
    if (isStopped && isCurrent())
      queue.isPausing.value = true
    // A pause also ends the repetitions: the user may have left the conversation.
    if (isStopped || queue.isPausing.value)
      break
  }
  return step.runs >= repeat
}
