/*
 * Connects the pages' sharing requests to the code that transfers them. Uploads run under the
 * register of running uploads, which gives each item its own signal, so a cancel message, a
 * vanished caller or the end of the program can stop them. Packing and unpacking are requests to
 * the knowledge stacks' area, sent over the same channels that pages use. The transfer code is
 * loaded only when a request needs it.
 */
import type { Caller, ChannelRouter, DesktopArea, NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ShareToCloudRequest } from '#shared/channels/artifacts.ts'
import type { RequestAnswer } from '#shared/channels/channels.ts'
import type { KnowledgeStackExportMetadata } from '#shared/channels/knowledgeArchives.ts'
import type { StackArchives } from './stackTransfers.ts'
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { ARTIFACTS_IPC_CHANNELS } from '#shared/channels/artifacts.ts'
import { once } from '#shared/once.ts'
import { createRunningUploads } from './runningUploads.ts'

interface ArtifactsAreaOptions {
  userDataPath: string
  /** The area of the knowledge stacks packs and unpacks them. */
  channels: Pick<ChannelRouter, 'answer' | 'deliver'>
  notifyToWindow: NotifyToWindow
  createLog: (scope: string) => DesktopLogger
}

/** The caller of requests that this area, and no page, sends to another area. */
const ourselves: Caller = { send: () => {}, drained: async () => {}, gone: new AbortController().signal }

/**
 * A single export is known by its stack's id, every other type by the id of its folder.
 */
const stackIdOf = (metadata: KnowledgeStackExportMetadata) => metadata.exportType === 'single' ? metadata.data.knowledgeStack.id : metadata.data.folder.info.id

/**
 * Runs before any transfer starts. Sharing accepts only the scope "single"; importing accepts
 * "folder" too.
 */
function assertStacks({ artifactType, scope }: Pick<ShareToCloudRequest, 'artifactType' | 'scope'>, scopes: string[], work: string): void {
  if (artifactType !== 'knowledgeStack' || !scopes.includes(scope))
    throw new Error(`Only knowledgeStack ${work} supported in this handler scaffold`)
}

/** What the user shares with a team, and takes from it. */
export function createArtifactsArea({ userDataPath, channels, notifyToWindow, createLog }: ArtifactsAreaOptions): DesktopArea {
  const log = createLog('artifacts')
  const uploads = createRunningUploads()

  const archives: StackArchives = {
    async pack(metadata, outputPath, signal) {
      signal.throwIfAborted()
      // Export and cancelation travel as separate messages, and this id is what links them.
      const exportId = randomUUID()
      const cancel = () => channels.deliver(ourselves, 'knowledgeStackV2:cancelExport', [{ exportId }])
      // The signal cannot cross the channel itself, so an abort is translated into a cancel
      // message.
      signal.addEventListener('abort', cancel)
      const answer = await channels.answer(ourselves, 'knowledgeStackV2:export', [{ metadata, outputPath, exportId }]) as RequestAnswer<
        'knowledgeStackV2:export'
      >
      signal.removeEventListener('abort', cancel)
      // Checked before the answer, so a canceled export ends with the abort's reason and not with
      // whatever error the other area reports.
      signal.throwIfAborted()
      if (!answer.success)
        throw new Error(answer.error)
    },
    unpack: async request =>
      channels.answer(ourselves, 'knowledgeStackV2:import', [{ ...request, importId: randomUUID() }]) as Promise<RequestAnswer<'knowledgeStackV2:import'>>,
  }

  // Emptied as soon as the area is created, not at the first transfer.
  const folder = join(userDataPath, 'cloud-transfers')
  // Archives that a killed program has left are whole texts of the user's.
  const emptying = rm(folder, { recursive: true, force: true }).catch(error => log.warn('Old archives stay behind:', error))

  const transfers = once(async () => {
    // Waiting for the emptying matters: a new archive written earlier could be deleted along with
    // the old ones. A failed emptying has been caught and does not block transfers.
    const [{ createStackTransfers }] = await Promise.all([import('./stackTransfers.ts'), emptying])
    return createStackTransfers({ archives, folder, notifyToWindow, log })
  })

  return {
    register(registry) {
      registry.handleFrom(ARTIFACTS_IPC_CHANNELS.SHARE_TO_CLOUD, async (caller, request) => {
        assertStacks(request, ['single'], 'single export is')
        // The same id has to serve for the running upload, its signal and its progress messages,
        // or a later cancel would not find it. A request without one falls back to the id in its
        // metadata.
        const itemId = request.itemId ?? stackIdOf(request.exportMetadata)
        return uploads.run([itemId], caller.gone, async signalOf => (await transfers()).shareStack({ ...request, itemId }, signalOf(itemId)))
      })
      // Items are registered by id, so one can be canceled while the rest of the folder goes on.
      // Two items with the same id share one signal.
      registry.handleFrom(ARTIFACTS_IPC_CHANNELS.SYNC_FOLDER_TO_CLOUD, async (caller, request) =>
        uploads.run(request.items.map(({ identity }) => identity.itemId), caller.gone, async signalOf => (await transfers()).syncFolder(request, signalOf)))
      registry.handle(ARTIFACTS_IPC_CHANNELS.IMPORT_FROM_CLOUD, async (request) => {
        assertStacks(request, ['single', 'folder'], 'single and folder imports are')
        return (await transfers()).importStacks(request)
      })
      registry.handleFrom(
        ARTIFACTS_IPC_CHANNELS.UPLOAD_JSON_LIST,
        async (caller, request) =>
          uploads.run(
            request.items.map(({ identity }) => identity.itemId),
            caller.gone,
            async signalOf => (await import('./uploadJsonList.ts')).uploadJsonList(request, { signalOf, notifyToWindow, log }),
          ),
      )
      // Reaches every running upload that holds this id; an id that is not running does nothing.
      registry.listen(ARTIFACTS_IPC_CHANNELS.CANCEL_UPLOAD, ({ itemId }) => uploads.cancel(itemId))
    },
    clearData: uploads.cancelAll,
    stop: uploads.cancelAll,
  }
}
