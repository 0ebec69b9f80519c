import type { ZivuCLIProxyConfig } from '#shared/engines/cliProxy.ts'
import type { EngineForm } from '../../settings/engineForm.ts'
import { computed, reactive } from 'vue'
import { DEFAULT_ZIVU_CLI_PROXY_CONFIG } from '#shared/engines/cliProxy.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { useEditedFields } from '../../settings/editedFields.ts'
import { useCLIProxyStore } from '../cliProxyStore.ts'

type Fields = Pick<ZivuCLIProxyConfig, 'port' | 'retries' | 'enableNetworkAccess' | 'captureServiceLogs'>

function fieldsOf({ port, retries, enableNetworkAccess, captureServiceLogs }: ZivuCLIProxyConfig): Fields {
  return {
    port,
    retries,
    enableNetworkAccess,
    captureServiceLogs,
  }
}

/** The proxy's settings as they are being changed. */
export function useProxyForm() {
  const proxy = useCLIProxyStore()
  const edited = useEditedFields(() => fieldsOf(proxy.state?.configs ?? DEFAULT_ZIVU_CLI_PROXY_CONFIG))
  const canSave = computed(() => !proxy.work && !proxy.installation)

  async function save(): Promise<void> {
    if (!edited.hasChanges.value || !canSave.value)
      return
    // A number that was emptied stays as it was.
    const given = Object.entries(edited.fields.value).filter(([, value]) => typeof value === 'number' || typeof value === 'boolean')
    if ((await edited.save(() => proxy.updateConfigs(Object.fromEntries(given)))).isOk)
      tellDone(t('settings.zivuCliProxy.configs.updated'))
    else
      tellError(t('settings.zivuCliProxy.configs.failed'), 4000)
  }

  function discard(): void {
    proxy.problem = ''
    edited.discard()
  }

  const form: EngineForm = reactive({ hasChanges: edited.hasChanges, isSaving: computed(() => proxy.work === 'save'), canSave, save, discard })
  return { fields: edited.fields, form }
}
