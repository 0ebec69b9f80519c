import type { MLXServiceInfo } from '#shared/engines/mlx.ts'
import type { NetworkConfigs } from '../NetworkFields.vue'
import { computed, reactive, ref, watch } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellDone, tellError } from '#ui/core/toast.ts'
import { useMLXServiceStore } from '../../mlx/mlxServiceStore.ts'
import { offerForm } from '../engineForm.ts'
import { findWrongOrigin } from '../findWrongOrigin.ts'

function fieldsOf(info?: MLXServiceInfo): NetworkConfigs {
  return {
    enableNetworkAccess: info?.enableNetworkAccess ?? false,
    allowedNetworkOrigins: info?.allowedNetworkOrigins ?? '',
    allowZideZareziAccess: info?.allowZideZareziAccess ?? false,
    captureServiceLogs: info?.captureServiceLogs ?? false,
  }
}

/** The server's settings as they are being changed. */
export function useMLXForm() {
  const service = useMLXServiceStore()
  const fields = ref(fieldsOf(service.info))
  /** What is stored, so that a change made elsewhere does not look like one made here. */
  const stored = ref(fieldsOf(service.info))
  const isSaving = ref(false)
  const hasChanges = computed(() => JSON.stringify(fields.value) !== JSON.stringify(stored.value))
  const canSave = computed(() => !findWrongOrigin(fields.value.allowedNetworkOrigins))

  function discard(): void {
    stored.value = fieldsOf(service.info)
    fields.value = fieldsOf(service.info)
  }
  watch(() => service.info, () => hasChanges.value || discard())

  async function save(): Promise<void> {
    if (!hasChanges.value || isSaving.value || !canSave.value)
      return
    isSaving.value = true
    const saved = await service.updateServiceConfigs(fields.value)
    isSaving.value = false
    const name = t('mlxService')
    if (saved.isErr) {
      logError('The settings of MLX were not saved', saved.error)
      return tellError(t('sharedService.configs.failed', { service: name }), 8000)
    }
    discard()
    tellDone(t('sharedService.configs.saved', { service: name }), 5000)
  }

  offerForm(reactive({ hasChanges, isSaving, canSave, save, discard }))
  return fields
}
