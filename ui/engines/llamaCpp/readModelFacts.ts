import type { GGUFModelFacts } from '#shared/engines/llamaCpp.ts'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'

/** What the files of installed models say of them, by the models' ids. */
export async function readModelFacts(modelIds: string[]): Promise<Record<string, GGUFModelFacts | undefined>> {
  if (modelIds.length === 0)
    return {}
  const { data } = await requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.READ_GGUF_METADATA, { modelIds })
  return data ?? {}
}
