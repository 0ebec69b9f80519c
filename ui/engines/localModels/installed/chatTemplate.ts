/*
 * Reads and replaces a model's chat template through the desktop side, addressed by the model's
 * path. Both calls need the desktop app and check the answer for success before they go on.
 */
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { requireSuccess } from '../../llamaCpp/llamaCppModelsStore.ts'

/** How a model's messages become its input; empty where the one in its file holds. */
export async function readChatTemplate(modelPath: string): Promise<string> {
  const answer = await requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.GET_MODEL_CHAT_TEMPLATE, { modelPath })
  requireSuccess(answer, 'Could not read model chat template')
  return answer.data?.chatTemplate ?? ''
}

/**
 * A template of blank space alone is sent as null. Other text goes out exactly as written, with
 * its outer spaces and line breaks, since `trim` serves only the test.
 */
export async function writeChatTemplate(modelPath: string, chatTemplate: string): Promise<void> {
  requireSuccess(await requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.UPDATE_MODEL_CHAT_TEMPLATE, { modelPath, chatTemplate: chatTemplate.trim() ? chatTemplate : null }), 'Failed to update model chat template')
}
