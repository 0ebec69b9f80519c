import type { MLXServiceInfo } from '#shared/engines/mlx.ts'
import type { NetworkConfigs } from '../NetworkFields.vue'
import { computed, reactive, ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellDone, tellError } from '#ui/core/toast.ts'
import { useMLXServiceStore } from '../../mlx/mlxServiceStore.ts'
import { useMLXSetupStore } from '../../mlx/mlxSetupStore.ts'
import { useEditedFields } from '../editedFields.ts'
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
  const setup = useMLXSetupStore()
  const { fields, hasChanges, discard, save: saveFields } = useEditedFields(() => fieldsOf(service.info))
  const isSaving = ref(false)
  // During an installation saving would have to wait, and prompts with it.
  const canSave = computed(() => !setup.installation && !findWrongOrigin(fields.value.allowedNetworkOrigins))

  async function save(): Promise<void> {
    if (!hasChanges.value || isSaving.value || !canSave.value)
      return
    isSaving.value = true
    const saved = await saveFields(() => service.updateServiceConfigs(fields.value))
    isSaving.value = false
    const name = t('mlxService')
    if (saved.isErr) {
      logError('The settings of MLX were not saved', saved.error)
      return tellError(t('sharedService.configs.failed', { service: name }), 8000)
    }
    tellDone(t('sharedService.configs.saved', { service: name }), 5000)
  }

  offerForm(reactive({ hasChanges, isSaving, canSave, save, discard }))
  return fields
}
