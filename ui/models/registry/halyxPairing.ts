/*
 * Connects a workspace with the server in steps that can be undone: request, approval, token,
 * record, list of models. The grant supplies the token for the desktop's storage and the addresses
 * for the record, which is saved first without models and again with them. Where a step fails,
 * `undo` takes back what has been reached and the error goes on to the caller. A list that cannot
 * be had is no such failure, unless the server answers 401 or the workspace has changed.
 */
import type { PairingGrant, PairingStart } from '#shared/channels/pairing.ts'
import type { NewProviderRecord, ProviderRecord } from '../records/providerRecord.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { Result } from '#ui/core/result.ts'
import { revokeHalyxAccessToken } from '#ui/data/workspaces/revokeHalyxAccessToken.ts'
import { ModelListError } from '../discovery/modelListRequest.ts'
import { fetchOpenAICompatibleModels } from '../discovery/openAICompatibleModels.ts'
import { HALYX_MARKER, HALYX_VENDOR_ID } from '../modelConstants.ts'
import { deleteLanguageModelProvider, upsertLanguageModelProvider } from '../records/languageModelProviders.ts'
import { WorkspaceChangedError } from './workspaceGuard.ts'

interface HalyxPairingOptions {
  workspaceId: string
  workspaceName: string
  /**
   * Without this check the workspace counts as current throughout.
   */
  isWorkspaceCurrent?: () => boolean
  callbacks?: {
    onPairingStarted?: (request: PairingStart) => void
    onPairingApproved?: (grant: PairingGrant) => void
  }
}

interface HalyxPairing {
  provider: ProviderRecord
  modelDiscovery: 'available' | 'unavailable'
  /** The HTTP status with which the server has refused to list its models. */
  status?: number
}

/** The token stays in the desktop's secure storage; the record only says where the server is. */
function recordOf({ runtimeBaseUrl, scope }: PairingGrant): NewProviderRecord {
  return {
    name: 'Vorn Halyx',
    providerId: HALYX_VENDOR_ID,
    credentials: {},
    models: [],
    extras: {
      inferenceEndpoint: `${runtimeBaseUrl.replace(/\/+$/, '')}/v1`,
      openaiCompatible: true,
      managedBy: HALYX_MARKER,
      providerPreset: HALYX_MARKER,
      providerSource: HALYX_MARKER,
      runtimeBaseUrl,
      tokenScope: scope,
      connectedAt: new Date().toISOString(),
      syncPolicy: 'local-only',
    },
  }
}

/** The server no longer takes the token: the connection is gone, and the user has to approve it again. */
const isRejected = (error: unknown) => error instanceof ModelListError && error.status === 401

/** Connects the workspace with the server product on this machine, once the user has approved it there. */
export async function pairWithHalyx({ workspaceId, workspaceName, isWorkspaceCurrent = () => true, callbacks }: HalyxPairingOptions): Promise<HalyxPairing> {
  const { halyx } = requireDesktopApi()
  const assertMutationAllowed = () => {
    if (!isWorkspaceCurrent())
      throw new WorkspaceChangedError('being paired')
  }
  // These three tell `undo` how far the pairing has come; each is set as soon as its step has
  // succeeded.
  let openRequest: PairingStart | undefined
  let grant: PairingGrant | undefined
  let saved: ProviderRecord | undefined

  async function undo(): Promise<void> {
    // A failed cancellation is merely logged, so that it does not take the place of the error that
    // led here.
    if (openRequest)
      await halyx.cancelPairing(openRequest.sessionId).catch(error => logWarn('The pairing request could not be cancelled', error))
    if (!grant)
      return
    await revokeHalyxAccessToken({ workspaceId, baseUrl: grant.runtimeBaseUrl, token: grant.token })
    // The token is revoked by workspace id even after a switch, but the record is deleted only
    // while its workspace is still open.
    if (saved && isWorkspaceCurrent())
      await Result.orThrow(deleteLanguageModelProvider(saved.id, { assertMutationAllowed }))
  }

  try {
    assertMutationAllowed()
    openRequest = await halyx.createPairingRequest({ workspaceName })
    // The user may switch workspaces during any of these waits, so the check is repeated before
    // the next step takes effect.
    assertMutationAllowed()
    callbacks?.onPairingStarted?.(openRequest)
    grant = await halyx.finishPairing(openRequest.sessionId)
    // A finished request must not be cancelled any more; from here on `undo` works from the grant.
    openRequest = undefined
    assertMutationAllowed()
    callbacks?.onPairingApproved?.(grant)
    await halyx.setAccessToken({ workspaceId, token: grant.token, baseUrl: grant.runtimeBaseUrl })
    const record = recordOf(grant)
    // Saved before the models are asked for, so that a refused list still leaves a usable
    // connection. The fixed id makes a second pairing write to the same record.
    const provider = (await upsertLanguageModelProvider(HALYX_VENDOR_ID, record, { id: HALYX_VENDOR_ID, assertMutationAllowed })).unwrap()
    saved = provider

    try {
      const models = await fetchOpenAICompatibleModels({
        endpoint: String(record.extras!.inferenceEndpoint),
        token: grant.token,
        fetchFn: getDesktopFetch(),
        requiredEndpointFamily: 'openai.chat_completions',
      })
      assertMutationAllowed()
      const listed = { ...record, models: models.map(model => ({ ...model, status: model.status ?? 'available' as const })) }
      return {
        provider: (await upsertLanguageModelProvider(HALYX_VENDOR_ID, listed, { id: HALYX_VENDOR_ID, assertMutationAllowed })).unwrap(),
        modelDiscovery: 'available',
      }
    }
    catch (error) {
      // A switch of workspace outweighs whatever went wrong with the list: it throws here and
      // leads to `undo`.
      assertMutationAllowed()
      // A 401 goes to the outer `catch` and ends the connection. A 403 is returned as `status:
      // 403` with the record saved above, and an error without a status as `undefined`.
      if (isRejected(error))
        throw error
      logWarn('Vorn Halyx is connected, but its models cannot be listed', error)
      return { provider, modelDiscovery: 'unavailable', status: error instanceof ModelListError ? error.status : undefined }
    }
  }
  catch (error) {
    await undo()
    throw error
  }
}
