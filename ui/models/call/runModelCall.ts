import type { ModelCallRequest } from './prepareModelCall.ts'
import type { ModelRun } from './reply/modelRun.ts'
import { untilAborted } from '#ui/core/untilAborted.ts'
import { untilUnlocked } from '../registry/untilUnlocked.ts'
import { prepareModelCall } from './prepareModelCall.ts'
import { readModelStream } from './reply/readModelStream.ts'
import { requestWholeReply } from './reply/requestWholeReply.ts'

/** Asks the model in the way that it answers. Everything that needs the client library lies behind this file. */
export async function runModelCall(request: ModelCallRequest, run: Omit<ModelRun, 'call'>): Promise<void> {
  await untilUnlocked(run.signal)
  const call = await untilAborted(prepareModelCall(request), run.signal)
  if (!run.signal.aborted)
    await (call.isStreaming ? readModelStream({ ...run, call }) : requestWholeReply({ ...run, call }))
}
