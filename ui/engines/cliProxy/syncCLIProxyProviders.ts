import type { CodingService } from '#shared/engines/cliProxy.ts'
import type { ProviderRecord } from '#ui/models/records/providerRecord.ts'
import { createOrder } from '#shared/createOrder.ts'
import { CODING_SERVICES, findCodingService } from '#shared/engines/cliProxy.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { repoMoveLanguageModelConfigsToProviderId } from '#ui/data/modelConfigs/modelConfigRepository.ts'
import { requestZivuModels } from '#ui/models/discovery/localServerModels.ts'
import { findCatalogueModel } from '#ui/models/discovery/modelCatalogue.ts'
import { LOCAL_LIST_TIMEOUT_MS } from '#ui/models/modelConstants.ts'
import { isZivuCliProxyProvider } from '#ui/models/providers/providerKinds.ts'
import { deleteLanguageModelProvider, fetchLanguageModelProviders, updateLanguageModelProviderById, upsertLanguageModelProvider } from '#ui/models/records/languageModelProviders.ts'
import { readSecretsLock } from '#ui/models/records/providerSecrets.ts'
import { remapProviderReferences } from '#ui/models/records/remapProviderReferences.ts'
import { guardWorkspace } from '#ui/models/registry/workspaceGuard.ts'
import { useCLIProxyStore } from './cliProxyStore.ts'
import { CODING_SERVICE_ICONS } from './codingServiceIcons.ts'

const vendorIdOf = (service: CodingService): string => `zivuCliProxy-${service}`

/** The providers that the open workspace has of the proxy; a locked one does not show what they are. */
async function findProxyProviders(): Promise<ProviderRecord[]> {
  const { isConfigured, key } = await readSecretsLock()
  if (isConfigured && !key)
    return []
  return (await fetchLanguageModelProviders()).unwrap().filter(({ providerId }) => isZivuCliProxyProvider(providerId))
}

function serviceOf({ providerId, extras }: ProviderRecord): CodingService | undefined {
  const { zivuServiceName } = extras ?? {}
  return findCodingService(typeof zivuServiceName === 'string' ? zivuServiceName : providerId.replace(/^zivuCliProxy-?/, ''))
}

/** Replaces the first provider by the second, in chats too. */
async function fold({ id: sourceProviderId }: ProviderRecord, { id: targetProviderId }: ProviderRecord): Promise<void> {
  await Result.orThrow(remapProviderReferences({ sourceProviderId, targetProviderId }))
  await repoMoveLanguageModelConfigsToProviderId({ sourceProviderId, targetProviderId })
  await Result.orThrow(deleteLanguageModelProvider(sourceProviderId))
}

/** The fields that lead to the proxy. All else is the user's: a name, a logo, whether the provider is shown, how its models are called. */
function linkProvider(
  service: CodingService,
  { endpoint, apiKey, modelIds }: { endpoint: string, apiKey: string, modelIds: string[] },
  known?: ProviderRecord,
) {
  const providerId = vendorIdOf(service)
  const entryOf = (id: string) => known?.models?.find(entry => entry.id === id) ?? { id, label: findCatalogueModel(providerId, id)?.label ?? id }
  return {
    providerId,
    extras: { ...known?.extras, inferenceEndpoint: endpoint, openaiCompatible: true, zivuServiceName: service },
    credentials: { ...known?.credentials, apiKey },
    // Stored, so that chats know the models while the proxy is off.
    models: modelIds.length > 0 ? modelIds.toSorted().map(entryOf) : known?.models ?? null,
  }
}

/** Returns false while the proxy does not yet list the models of a service that is signed in. */
async function sync(): Promise<boolean> {
  const proxy = useCLIProxyStore()
  const guard = guardWorkspace()
  const { isConfigured, key } = await readSecretsLock()
  const { info, apiKey } = proxy.state ?? {}
  if (!guard || (isConfigured && !key) || !info?.isRunning || !apiKey)
    return true
  const listed = Map.groupBy(
    await requestZivuModels({ endpoint: info.endpoint, token: apiKey, timeout: LOCAL_LIST_TIMEOUT_MS }),
    model => findCodingService(String(model.owned_by)),
  )
  // Asked after the models are listed, so that a new sign-in is not taken for a sign-out.
  const { authenticatedServices } = (await proxy.refresh()).unwrap()
  const linkOf = (service: CodingService, known?: ProviderRecord) =>
    linkProvider(service, { endpoint: info.endpoint, apiKey, modelIds: listed.get(service)?.map(({ id }) => String(id)) ?? [] }, known)
  const assertMutationAllowed = () => {
    if (!guard.isCurrent())
      throw new Error('Another workspace is open by now')
  }

  // Services with a damaged file are included: they work again when the user signs in anew.
  const signedIn = new Set(authenticatedServices.map(({ providerKey }) => providerKey))
  const providers = Map.groupBy(await findProxyProviders(), serviceOf)
  for (const [service, [provider, ...copies]] of providers) {
    if (!service || !signedIn.has(service)) {
      // A provider with another key belongs to an earlier installation, whose sign-ins are gone. It stays: chats go on with it after the next sign-in.
      for (const { id } of [provider!, ...copies].filter(({ credentials }) => !service || credentials?.apiKey === apiKey))
        await Result.orThrow(deleteLanguageModelProvider(id, { assertMutationAllowed }))
      continue
    }
    const { id, providerId, extras, credentials, models } = provider!
    const link = linkOf(service, provider)
    if (JSON.stringify(link) !== JSON.stringify({ providerId, extras, credentials, models }))
      await Result.orThrow(updateLanguageModelProviderById(id, link, { assertMutationAllowed }))
    for (const copy of copies) {
      assertMutationAllowed()
      await fold(copy, provider!)
    }
  }
  // After a reload, existing providers show that this workspace uses the proxy.
  const mayAdd = proxy.mayAddProviders || providers.size > 0
  for (const service of signedIn) {
    if (mayAdd && listed.has(service) && !providers.has(service)) {
      await Result.orThrow(
        upsertLanguageModelProvider(
          vendorIdOf(service),
          { ...linkOf(service), name: CODING_SERVICES[service], logo: CODING_SERVICE_ICONS[service] ?? null },
          { id: vendorIdOf(service), assertMutationAllowed },
        ),
      )
    }
  }
  return authenticatedServices.every(({ providerKey, authenticated }) => !authenticated || listed.has(providerKey))
}

const inOrder = createOrder()

/**
 * Makes the open workspace have one provider for each coding service that is signed in. Without the proxy's list of
 * models nothing changes, or a proxy that is off would take the models from all chats. One after the other, so that
 * no two add the same provider.
 */
export function syncCLIProxyProviders(): Promise<boolean> {
  return inOrder(() => Result.from(sync)).then(({ unwrap }) => unwrap(isComplete => isComplete, (error) => {
    logError('Failed to sync Zivu CLI Proxy providers', error)
    return false
  }))
}
