/*
 * Keeps an editable copy of the MLX server's network and logging settings and offers it together
 * with its save and discard actions. The store's info passes through fieldsOf into
 * useEditedFields; the returned fields are what the inputs change, and saving sends them back
 * through the service store.
 */
import type { MLXServiceInfo } from '#shared/engines/mlx.ts'
import type { NetworkConfigs } from '../NetworkFields.vue'
import { computed } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { useMLXServiceStore } from '../../mlx/mlxServiceStore.ts'
import { useMLXSetupStore } from '../../mlx/mlxSetupStore.ts'
import { useEditedFields } from '../editedFields.ts'
import { offerForm } from '../engineForm.ts'
import { findWrongOrigin } from '../findWrongOrigin.ts'

/**
 * Before there is any info, each setting falls back to false or an empty text, so no field is
 * undefined.
 */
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
  const { fields, hasChanges, discard, save } = useEditedFields(() => fieldsOf(service.info))
  // During an installation saving would have to wait, and prompts with it.
  const canSave = computed(() => !setup.installation && !findWrongOrigin(fields.value.allowedNetworkOrigins))

  // The fields are read when save runs, so the values sent are the ones last edited.
  offerForm({ service: t('mlxService'), hasChanges, canSave, save: () => save(() => service.updateServiceConfigs(fields.value)), discard })
  return fields
}
