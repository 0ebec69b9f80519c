/*
 * Carries out what is chosen for a provider in the list: deleting, hiding, sharing with the team,
 * and refreshing the models. The actions go through the registry store or the team's catalogue and
 * tell a failed result by a toast. Deleting and sharing reload the registry after they succeed. A
 * deletion removes the provider first and signs out of its service second, and it can start again
 * as a local one when an access token could not be revoked.
 */
import type { ToastMessage } from '#ui/core/notices/toast.ts'
import type { LanguageModelProvider } from '../providers/languageModelProvider.ts'
import { ref, watchEffect } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { HalyxRevokeError } from '#ui/data/workspaces/revokeHalyxAccessToken.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { localEngines } from '../discovery/localEngines.ts'
import { isZivuCliProxyProvider } from '../providers/providerKinds.ts'
import { PROVIDER_SOURCES } from '../records/providerRecord.ts'
import { useLanguageModelsRegistryStore } from '../registry/languageModelsRegistryStore.ts'
import { teamProviders } from '../registry/teamProviders.ts'

const TEXTS = 'modelHub.languageModelsProviders.list'

/** What the list of providers does with one of them. */
export function useProviderActions() {
  const registry = useLanguageModelsRegistryStore()
  const toast = useAppToast()
  const { confirmAction, confirmDelete } = useConfirmDialogs()
  const isTeamMember = ref(false)
  // False until the answer arrives, and also without team providers or when the request fails. Vue
  // tracks only what is read before the `await` is reached.
  watchEffect(async () => isTeamMember.value = Boolean(await teamProviders()?.fetchActiveTeam().catch(() => undefined)))

  // The summary follows from the severity; `success` and `info` share the same one.
  const tell = (severity: ToastMessage['severity'], detail: string, life = 3000): void =>
    toast.add({ severity, summary: t(severity === 'error' ? 'error' : severity === 'warn' ? 'warning' : 'done'), detail, life })

  const isFromCatalogue = ({ metadata }: LanguageModelProvider): boolean => metadata.extras.source === PROVIDER_SOURCES.CATALOG

  /** Signs out of the coding service that a provider of the CLI proxy stands for. */
  async function signOut({ metadata: { providerId, extras } }: LanguageModelProvider): Promise<Result<unknown>> {
    const { zivuServiceName: service } = extras
    // A provider without a service of the proxy has nothing to sign out of. That counts as
    // success, so its deletion goes on.
    if (!isZivuCliProxyProvider(providerId) || typeof service !== 'string' || !service)
      return Result.ok()
    // A rejection becomes an error result, which `deleteProvider` tells as a failed deletion.
    const ended = await Result.from(() => localEngines()?.disconnectService(service))
    if (ended.isErr)
      logError('Failed to disconnect Zivu CLI Proxy service during provider deletion', ended.error)
    return ended
  }

  async function deleteProvider(provider: LanguageModelProvider, localOnly = false): Promise<void> {
    // Without team providers the result is undefined, which the check of `isOk` below treats as a
    // failure.
    const deleted = isFromCatalogue(provider)
      ? await teamProviders()?.deleteCatalogProvider(provider.id)
      : await registry.removeModelsProvider(provider, { localOnly })
    // The deletion ends here and starts anew with `localOnly` if the user agrees. The dialog's
    // promise is returned, and no failure toast is shown in this run.
    if (deleted?.isErr && deleted.error instanceof HalyxRevokeError)
      return confirmLocalHalyxRemoval(() => deleteProvider(provider, true))
    // Signing out waits for a successful removal. If the removal failed, its own result is passed
    // on and the service stays signed in.
    const signedOut = deleted?.isOk ? await signOut(provider) : deleted
    if (!signedOut?.isOk)
      return tell('error', t(`${TEXTS}.deleteFailed`), 8000)
    if (localOnly)
      tell('warn', t('modelHub.languageModelsProviders.vornHalyx.removedLocally'), 8000)
    else
      tell('success', t(`${TEXTS}.deleted`))
    await registry.loadLanguageModels(true)
  }

  // Shared with `useHalyxPairing`, so the caller brings the removal that follows the consent.
  const confirmLocalHalyxRemoval = (onConfirm: () => unknown): Promise<void> => confirmAction({
    header: t('modelHub.languageModelsProviders.vornHalyx.removeTitle'),
    message: t('modelHub.languageModelsProviders.vornHalyx.removeText'),
    acceptLabel: t('modelHub.languageModelsProviders.vornHalyx.removeLocally'),
    acceptSeverity: 'danger',
    onConfirm,
  })

  const confirmDeleteProvider = (provider: LanguageModelProvider): Promise<void> => confirmDelete({
    header: t(`${TEXTS}.deleteTitle`),
    message: t(`${TEXTS}.deleteMessage`, { providerName: provider.name }),
    onConfirm: () => deleteProvider(provider),
  })

  async function setProviderVisibility({ id, name }: LanguageModelProvider, isVisible: boolean): Promise<void> {
    const saved = await registry.setProviderVisibilityForMe(id, isVisible)
    if (saved.isErr)
      return tell('error', t(`${TEXTS}.visibilityFailed`))
    tell('info', t(`${TEXTS}.nowVisible`, { provider: name, visibility: t(isVisible ? `${TEXTS}.visible` : `${TEXTS}.hidden`) }))
  }

  async function shareProviderToTeamCatalog({ id, name }: LanguageModelProvider): Promise<void> {
    // The saved record is shared, its credentials included, and not the built provider, whose
    // extras also hold the vendor's tools. Only the name comes from the provider.
    const record = registry.savedLanguageModelsProviders.find(saved => saved.id === id)
    // An id without a saved record gives undefined, as do missing team providers; both end in the
    // failure toast.
    const shared = record && await teamProviders()?.upsertCatalogProviders([{
      providerId: record.providerId,
      providerName: name,
      models: (record.models ?? []).map(({ id, label, purpose = {}, status, supportedReasoningEfforts }) => ({
        id,
        label,
        purpose,
        status,
        supportedReasoningEfforts,
      })),
      credentials: record.credentials ?? {},
      extras: record.extras ?? {},
    }])
    if (!shared?.isOk)
      return tell('error', t(`${TEXTS}.shareFailed`), 4000)
    tell('success', t(`${TEXTS}.shared`))
    await registry.loadLanguageModels(true)
  }

  const isRefreshing = ref(false)
  async function refreshProviders(): Promise<void> {
    isRefreshing.value = true
    const refreshed = await registry.refreshLocalFetchableProviderModels()
    await registry.ensureInferenceProvidersReady()
    isRefreshing.value = false
    // Read after both calls above have finished. Providers that did not answer are named in the
    // toast; only when there are none is the message of the failed refresh shown. If neither
    // applies, nothing is told.
    const names = formatList(registry.findUnansweredProviders().map(({ name }) => name))
    if (names || refreshed.isErr) {
      toast.add({
        severity: 'error',
        summary: t(`${TEXTS}.refreshFailed`),
        detail: names ? t(`${TEXTS}.noAnswer`, { names }) : refreshed.unwrap(() => '', ({ message }) => message),
        life: 5000,
      })
    }
  }

  return {
    isTeamMember,
    isRefreshing,
    isFromCatalogue,
    confirmDeleteProvider,
    confirmLocalHalyxRemoval,
    setProviderVisibility,
    shareProviderToTeamCatalog,
    refreshProviders,
  }
}
