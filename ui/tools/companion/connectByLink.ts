/*
 * Connects to the companion program named in a link. `followConnectionLink` decodes the link,
 * refreshes the saved connection and works out which hosts are new; with none it connects at once,
 * otherwise only after the user agrees. `connectByLink` then tries the connection, saves it, and
 * on success may register the companion's models as a provider. A link that cannot be read ends
 * silently, with nothing sent or stored.
 */
import type { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList, formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { isWebAddress } from '#ui/core/texts/webAddresses.ts'
import { namesOfVariables } from '#ui/data/environments/foreignVariables.ts'
import { companion } from '#ui/data/tools/companion.ts'
import { fetchLanguageModelProviders } from '#ui/models/records/languageModelProviders.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { usePelloreStore } from '../servers/pelloreStore.ts'

/** What the companion puts into the link with which it opens the web build. */
interface LinkedConnection { host: string, token: string, inferenceEndpoint?: string }

/** Nothing when the text was cut, is no such link, or calls for the user's variables, which no companion does. */
function readConnectionLink(ci: string): LinkedConnection | undefined {
  try {
    // `atob`, `decodeURIComponent` and `URL` throw on malformed text; the `catch` below turns this
    // into no link.
    const url = new URL(atob(decodeURIComponent(ci)))
    const token = url.searchParams.get('token')
    const endpoint = decodeURIComponent(decodeURIComponent(url.searchParams.get('ife') ?? ''))
    if (!token || !isWebAddress(url.href) || namesOfVariables([token, endpoint]).length > 0)
      return undefined
    // Only the origin is kept from the address, so its path and the rest of its query are dropped.
    // When the endpoint is no web address, spreading `false` adds no field.
    return { host: url.origin, token, ...isWebAddress(endpoint) && { inferenceEndpoint: endpoint } }
  }
  catch {
    return undefined
  }
}

/** Adds the companion's local models once. Answers whether it did. */
async function autoAddPelloreHostAsVornRemoteProvider(endpoint: string, token: string): Promise<boolean> {
  const known = await fetchLanguageModelProviders()
  // One such provider is enough: a later link with another endpoint leaves the existing one as it
  // is. When the list cannot be read nothing is added, as that could make a second.
  if (known.isErr || known.value.some(({ providerId }) => providerId === 'vornRemote'))
    return false
  const isLocal = endpoint.includes('localhost')
  const added = await useLanguageModelsRegistryStore().addNewLanguageModelsProvider({
    providerId: 'vornRemote',
    name: isLocal ? `Vorn Pellore @${endpoint}` : 'Vorn Pellore Proxy',
    extras: { inferenceEndpoint: isLocal ? endpoint : `${endpoint}?token=${encodeURIComponent(token)}` },
  }, {})
  if (added.isErr)
    logError('The models of the companion could not be added', added.error)
  return added.isOk
}

/** Hosts that would get prompts, or tools with their keys, for the first time. */
function unknownHosts({ host, inferenceEndpoint = host }: LinkedConnection): string[] {
  const models = new URL(inferenceEndpoint)
  // On the companion's machine, the models only have another port.
  return [...companion.host === host ? [] : [host], ...models.hostname === new URL(host).hostname ? [] : [models.origin]]
}

/** A stranger may have written the link, so the user is asked before anything is sent or stored. */
export async function followConnectionLink(ci: string, { confirmAction }: Pick<ReturnType<typeof useConfirmDialogs>, 'confirmAction'>): Promise<void> {
  const link = readConnectionLink(ci)
  if (!link)
    return
  // Must come before `unknownHosts`, which compares the link with the saved `companion.host`.
  await usePelloreStore().refreshConnectionInfoFromSettings()
  const hosts = unknownHosts(link)
  if (hosts.length === 0)
    return connectByLink(link)
  const texts = 'remoteToolsConnector.link.question'
  await confirmAction({
    header: t(`${texts}.title`),
    message: formatSentences([
      t(`${texts}.detail`, { host: formatList(hosts) }),
      companion.host && companion.host !== link.host && t(`${texts}.replaces`, { saved: companion.host }),
    ]),
    acceptLabel: t('remoteToolsConnector.connect.title'),
    isAlwaysAsked: true,
    onConfirm: () => connectByLink(link),
  })
}

async function connectByLink({ host, token, inferenceEndpoint }: LinkedConnection): Promise<void> {
  const toast = useAppToast()
  const pellore = usePelloreStore()
  const { userAgent } = navigator
  // Chrome's user agent also contains `Safari`, hence the second test. This case ends before
  // anything is sent or saved.
  if (userAgent.includes('Safari') && !userAgent.includes('Chrome') && host.includes('localhost')) {
    toast.add({ severity: 'error', summary: t('remoteToolsConnector.link.safari.summary'), detail: t('remoteToolsConnector.link.safari.detail') })
    return
  }
  const connected = await pellore.tryConnect({ host, token })
  // Saved after a failed attempt as well; only the provider waits for a working connection.
  await pellore.saveConnectionInfo({ host, token })
  if (connected.isErr) {
    toast.add({
      severity: 'error',
      summary: t('remoteToolsConnector.link.failed.summary'),
      detail: t('remoteToolsConnector.link.failed.detail', { origin: location.origin }),
      life: 8000,
    })
    return
  }
  // `false` can also mean that the provider was there before; the message then speaks of the tools
  // alone.
  const hasModels = inferenceEndpoint ? await autoAddPelloreHostAsVornRemoteProvider(inferenceEndpoint, token) : false
  toast.add({
    severity: 'success',
    summary: t('remoteToolsConnector.link.connected.summary'),
    detail: t(`remoteToolsConnector.link.connected.${hasModels ? 'toolsAndModels' : 'tools'}`),
    life: 8000,
  })
}
