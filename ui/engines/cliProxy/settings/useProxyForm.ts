import type { ZivuCLIProxyConfig } from '#shared/engines/cliProxy.ts'
import { computed, ref, watch } from 'vue'
import { DEFAULT_ZIVU_CLI_PROXY_CONFIG } from '#shared/engines/cliProxy.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError } from '#ui/core/toast.ts'
import { useCLIProxyStore } from '../cliProxyStore.ts'

type Fields = Pick<ZivuCLIProxyConfig, 'port' | 'retries' | 'enableNetworkAccess' | 'captureServiceLogs'>

const fieldsOf = ({ port, retries, enableNetworkAccess, captureServiceLogs }: ZivuCLIProxyConfig): Fields => ({ port, retries, enableNetworkAccess, captureServiceLogs })

/** The proxy's settings as they are being changed. */
export function useProxyForm() {
  const proxy = useCLIProxyStore()
  const read = () => fieldsOf(proxy.state?.configs ?? DEFAULT_ZIVU_CLI_PROXY_CONFIG)
  const fields = ref(read())
  /** What is stored, so that a change made elsewhere does not look like one made here. */
  const stored = ref(read())
  const hasChanges = computed(() => JSON.stringify(fields.value) !== JSON.stringify(stored.value))

  function discard(): void {
    stored.value = read()
    fields.value = read()
  }
  watch(() => proxy.state, () => hasChanges.value || discard())

  async function save(): Promise<void> {
    if (!hasChanges.value || proxy.work || proxy.installation)
      return
    // A number that was emptied stays as it was.
    const given = Object.entries(fields.value).filter(([, value]) => typeof value === 'number' || typeof value === 'boolean')
    if ((await proxy.updateConfigs(Object.fromEntries(given))).isErr)
      return tellError(t('settings.zivuCliProxy.configs.failed'), 4000)
    discard()
    tellDone(t('settings.zivuCliProxy.configs.updated'))
  }

  function drop(): void {
    proxy.problem = ''
    discard()
  }

  return { fields, hasChanges, save, drop }
}
