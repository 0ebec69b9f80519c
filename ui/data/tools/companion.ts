import type { ToolCommandPath } from '#shared/tools/toolCommandPath.ts'
import { reactive, ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { withPermissionHint } from '#ui/core/network/localNetworkPermission.ts'
import { useEnvironmentsStore } from '../environments/environmentsStore.ts'

/**
 * The program that runs beside the page: its own desktop process, or for the web build another copy of
 * this program, which lends it what a page cannot do. The room of the tools keeps the connection.
 */
export const companion = reactive({
  isConnected: false,
  /** The companion's address, in the web build only; without a slash at the end. */
  host: null as string | null,
  token: null as string | null,
  commandPaths: [] as ToolCommandPath[],
})

/** Any screen may ask for the dialog that connects the web build. */
export const isCompanionDialogOpen = ref(false)

export interface CompanionRequest {
  method?: 'GET' | 'POST'
  query?: Record<string, string | null | undefined>
  body?: unknown
  signal?: AbortSignal
  keepalive?: boolean
}

/** Asks the connected companion of the web build. Throws what it answers when it refuses, with its `status`. */
export async function askCompanion<T>(path: string, request: CompanionRequest = {}): Promise<T> {
  if (!companion.isConnected || !companion.host)
    throw new Error('Pellore is not connected')
  if (!companion.token)
    throw new Error('No auth token found')
  return requestCompanion({ host: companion.host, token: companion.token }, path, request)
}

export async function requestCompanion<T>(
  { host, token }: { host: string, token: string },
  path: string,
  { method = 'POST', query = {}, body, signal, keepalive }: CompanionRequest,
): Promise<T> {
  const { substituteEnvVars } = useEnvironmentsStore()
  const address = new URL(path, `${substituteEnvVars(host)}/`)
  for (const [name, value] of Object.entries(query)) {
    if (value)
      address.searchParams.set(name, value)
  }
  const response = await fetch(address, {
    method,
    headers: { 'Authorization': `Bearer ${substituteEnvVars(token)}`, 'Content-Type': 'application/json' },
    body: method === 'POST' ? JSON.stringify(body ?? {}) : undefined,
    signal,
    keepalive,
  }).catch(async (error: Error) => {
    // Browsers say no more than that the request failed.
    throw error instanceof TypeError ? new Error(await withPermissionHint(t('remoteToolsConnector.noAnswer'), address.href), { cause: error }) : error
  })
  if (!response.ok)
    throw Object.assign(new Error(await response.text() || `The companion answered ${response.status}`), { status: response.status })
  return response.headers.get('Content-Type')?.includes('json') ? await response.json() as T : await response.text() as T
}
