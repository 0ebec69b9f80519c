import { companion } from '#ui/core/companion.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { fetchLanguageModelProviders } from '#ui/models/records/languageModelProviders.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { usePelloreStore } from '../servers/pelloreStore.ts'

/** What the companion puts into the link with which it opens the web build. */
export interface LinkedConnection { host: string, token: string, inferenceEndpoint?: string }

/** Nothing when the text was cut or is no such link. */
export function readConnectionLink(ci: string): LinkedConnection | undefined {
  try {
    const url = new URL(atob(decodeURIComponent(ci)))
    const token = url.searchParams.get('token')
    const inferenceEndpoint = url.searchParams.get('ife')
    const isWeb = url.protocol === 'http:' || url.protocol === 'https:'
    return token && isWeb ? { host: url.origin, token, ...inferenceEndpoint && { inferenceEndpoint: decodeURIComponent(decodeURIComponent(inferenceEndpoint)) } } : undefined
  }
  catch {
    return undefined
  }
}

/** Adds the companion's local models once. Answers whether it did. */
export async function autoAddPelloreHostAsVornRemoteProvider(endpoint: string, token: string): Promise<boolean> {
  const known = await fetchLanguageModelProviders()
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

/** Tools and their keys will go to that address, so a saved connection is only replaced when the user agrees. */
export const replacesSavedConnection = ({ host }: LinkedConnection): boolean => Boolean(companion.host) && companion.host !== host

export async function connectByLink({ host, token, inferenceEndpoint }: LinkedConnection): Promise<void> {
  const toast = useAppToast()
  const pellore = usePelloreStore()
  const { userAgent } = navigator
  if (userAgent.includes('Safari') && !userAgent.includes('Chrome') && host.includes('localhost')) {
    toast.add({ severity: 'error', summary: t('remoteToolsConnector.link.safari.summary'), detail: t('remoteToolsConnector.link.safari.detail') })
    return
  }
  const connected = await pellore.tryConnect({ host, token })
  await pellore.saveConnectionInfo({ host, token })
  if (connected.isErr) {
    toast.add({ severity: 'error', summary: t('remoteToolsConnector.link.failed.summary'), detail: t('remoteToolsConnector.link.failed.detail', { origin: location.origin }), life: 8000 })
    return
  }
  const hasModels = inferenceEndpoint ? await autoAddPelloreHostAsVornRemoteProvider(inferenceEndpoint, token) : false
  toast.add({ severity: 'success', summary: t('remoteToolsConnector.link.connected.summary'), detail: t(`remoteToolsConnector.link.connected.${hasModels ? 'toolsAndModels' : 'tools'}`), life: 8000 })
}
