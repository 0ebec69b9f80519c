import type { ModelCallRequest } from './prepareModelCall.ts'
import type { ModelRun } from './reply/modelRun.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { clearWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import { untilUnlocked } from '../registry/untilUnlocked.ts'
import { prepareModelCall } from './prepareModelCall.ts'
import { readModelStream } from './reply/readModelStream.ts'
import { requestWholeReply } from './reply/requestWholeReply.ts'

/** Asks the model in the way that it answers. Everything that needs the client library lies behind this file. */
export async function runModelCall(request: ModelCallRequest, run: Omit<ModelRun, 'call'>): Promise<void> {
  await untilUnlocked(run.signal)
  const call = await untilAborted(prepareModelCall(request), run.signal)
  // What was looked up or started before a request is over once the model has its turn.
  call.options.onLanguageModelCallStart = () => run.streamingNodeId && clearWaitingMessage(run.streamingNodeId)
  if (!run.signal.aborted)
    await (call.isStreaming ? readModelStream({ ...run, call }) : requestWholeReply({ ...run, call }))
}
