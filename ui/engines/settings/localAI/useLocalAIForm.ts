import type { LocalAIServiceInfo } from '#shared/engines/localAI.ts'
import type { NetworkConfigs } from '../NetworkFields.vue'
import { computed, reactive, ref, watch } from 'vue'
import { LOCAL_AI_DEFAULT_PORT } from '#shared/engines/localAI.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellDone, tellError } from '#ui/core/toast.ts'
import { checkLocalAIModels } from '../../localAI/checkLocalAIModels.ts'
import { useLocalAIServiceStore } from '../../localAI/localAIServiceStore.ts'
import { offerForm } from '../engineForm.ts'
import { findWrongOrigin } from '../findWrongOrigin.ts'
import { readVariables } from '../llamaCpp/readVariables.ts'

interface Fields extends NetworkConfigs {
  maxParallelChats: number
  maxLoadedModels: number
  port: number
  /** JSON. */
  advanced: string
  keepAliveTimeout: number
}

function fieldsOf(info?: LocalAIServiceInfo): Fields {
  const { advancedServiceConfigs = {} } = info ?? {}
  return {
    maxParallelChats: info?.maxParallelChats ?? 3,
    maxLoadedModels: info?.maxLoadedModels ?? 3,
    port: info?.port ?? LOCAL_AI_DEFAULT_PORT,
    enableNetworkAccess: info?.enableNetworkAccess ?? false,
    allowedNetworkOrigins: info?.allowedNetworkOrigins ?? '',
    allowZideZareziAccess: info?.allowZideZareziAccess ?? false,
    captureServiceLogs: info?.captureServiceLogs ?? false,
    advanced: Object.keys(advancedServiceConfigs).length > 0 ? JSON.stringify(advancedServiceConfigs, null, 2) : '',
    keepAliveTimeout: info?.modelConfigs?.keepAliveTimeout ?? 10,
  }
}

/** The engine's settings as they are being changed. */
export function useLocalAIForm() {
  const service = useLocalAIServiceStore()
  const fields = ref(fieldsOf(service.info))
  /** What is stored, so that a change made elsewhere does not look like one made here. */
  const stored = ref(fieldsOf(service.info))
  const isSaving = ref(false)

  /** Only these are written: the port that is shown may be one to which the engine had to move for a while. */
  const changes = computed(() => Object.entries(fields.value).filter(([name, value]) => value !== stored.value[name as keyof Fields]))
  const hasChanges = computed(() => changes.value.length > 0)
  const variables = computed(() => readVariables(fields.value.advanced))
  const canSave = computed(() => variables.value !== undefined && !findWrongOrigin(fields.value.allowedNetworkOrigins))

  function discard(): void {
    stored.value = fieldsOf(service.info)
    fields.value = fieldsOf(service.info)
  }
  watch(() => service.info, () => hasChanges.value || discard())

  async function save(): Promise<void> {
    if (!hasChanges.value || isSaving.value || !canSave.value)
      return
    isSaving.value = true
    // A number that was emptied is the usual one again.
    const { advanced, keepAliveTimeout, ...configs } = Object.fromEntries(changes.value.map(([name, value]) => [name, value ?? fieldsOf()[name as keyof Fields]])) as Partial<Fields>
    const saved = await service.updateServiceConfigs({
      ...configs,
      ...advanced !== undefined && { advancedServiceConfigs: variables.value },
      ...keepAliveTimeout !== undefined && { modelConfigs: { ...service.info?.modelConfigs, keepAliveTimeout } },
    })
    isSaving.value = false
    const name = t('localAIService')
    if (saved.isErr) {
      logError('The settings of Local AI were not saved', saved.error)
      return tellError(t('sharedService.configs.failed', { service: name }), 8000)
    }
    discard()
    await checkLocalAIModels()
    tellDone(t('sharedService.configs.saved', { service: name }), 5000)
  }

  offerForm(reactive({ hasChanges, isSaving, canSave, save, discard }))
  return { fields, problem: computed(() => variables.value ? undefined : t('sharedService.configs.invalidJson')) }
}
