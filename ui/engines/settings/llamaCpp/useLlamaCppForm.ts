/*
 * Fills a form from the server's info, checks what is typed and sends it back. useEditedFields
 * holds the typed values beside those that filled the form, and offerForm hands saving and
 * discarding to the bar. The typed JSON is parsed once for both uses: an unreadable text blocks
 * saving and shows a problem, a readable one is what gets sent. Saving picks one of two requests,
 * depending on which fields differ from the stored ones.
 */
import type { LlamaCppServiceInfo } from '#shared/engines/llamaCpp.ts'
import type { NetworkConfigs } from '../NetworkFields.vue'
import { computed } from 'vue'
import { allowedOrigins } from '#shared/engines/allowedOrigins.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { useLlamaCppServiceStore } from '../../llamaCpp/llamaCppServiceStore.ts'
import { useLlamaCppSetupStore } from '../../llamaCpp/llamaCppSetupStore.ts'
import { regenerateModelConfigs } from '../../llamaCpp/regenerateModelConfigs.ts'
import { useEditedFields } from '../editedFields.ts'
import { offerForm } from '../engineForm.ts'
import { findWrongOrigin } from '../findWrongOrigin.ts'
import { readVariables } from './readVariables.ts'

interface Fields extends NetworkConfigs {
  threads: number
  parallelSequences: number
  /** JSON. */
  advanced: string
  keepAliveTimeout: number
}

/**
 * Without info it gives the usual values, which fill the form until the info arrives and replace
 * emptied numbers in withoutGaps.
 */
function fieldsOf(info?: LlamaCppServiceInfo): Fields {
  return {
    threads: info?.threads ?? -1,
    parallelSequences: info?.parallelSequences ?? 2,
    enableNetworkAccess: info?.enableNetworkAccess ?? false,
    allowedNetworkOrigins: info?.allowedNetworkOrigins ?? '',
    allowZideZareziAccess: info?.allowZideZareziAccess ?? false,
    captureServiceLogs: info?.captureServiceLogs ?? false,
    advanced: info?.advancedServiceConfigs && Object.keys(info.advancedServiceConfigs).length > 0 ? JSON.stringify(info.advancedServiceConfigs, null, 2) : '',
    keepAliveTimeout: info?.modelConfigs.keepAliveTimeout ?? 10,
  }
}

/** A number that was emptied is the usual one again; without it the server does not start. */
function withoutGaps(fields: Fields): Fields {
  // Only undefined and null count as emptied; 0, false and an empty text are kept. With threads
  // undefined and parallelSequences 4, the result has threads -1 and parallelSequences 4.
  const given = Object.entries(fields).filter(([, value]) => value !== undefined && value !== null)
  return { ...fieldsOf(), ...Object.fromEntries(given) }
}

/** The server's settings as they are being changed. */
export function useLlamaCppForm() {
  const server = useLlamaCppServiceStore()
  const setup = useLlamaCppSetupStore()
  const { fields, stored, hasChanges, discard, save: saveFields } = useEditedFields(() => fieldsOf(server.info))
  const variables = computed(() => readVariables(fields.value.advanced))
  // The setting for Studio access can add to the typed list, so the combined list is counted. Two
  // entries without "*" block saving; with "*" among them any number passes.
  const originsProblem = computed(() => {
    const origins = allowedOrigins(fields.value).split(',')
    return origins.length > 1 && !origins.includes('*')
      ? t('llamaCpp.oneOrigin', { service: t('llamacppService'), studio: t('sharedService.configs.studioAccess.title') })
      : undefined
  })
  // During an installation saving would have to wait, and prompts with it.
  const canSave = computed(() =>
    !setup.installation && variables.value !== undefined && !findWrongOrigin(fields.value.allowedNetworkOrigins) && !originsProblem.value,
  )

  function save(): Promise<Result<unknown>> {
    // What remains in configs are the fields whose change needs updateServiceConfigs. Both sides
    // get their keys in the order of fieldsOf, so they can be compared as JSON text. If only
    // keepAliveTimeout goes from 10 to 30, configs and the advanced text are equal and
    // updateModelConfigs is sent alone.
    const { advanced, keepAliveTimeout, ...configs } = withoutGaps(fields.value)
    const { advanced: storedText, keepAliveTimeout: _, ...storedConfigs } = stored.value
    return saveFields(() => Result.from(async () => {
      // Only one of these requests, since each restarts a running server.
      if (advanced !== storedText || JSON.stringify(configs) !== JSON.stringify(storedConfigs))
        await Result.orThrow(server.updateServiceConfigs({ ...configs, keepAliveTimeoutMinutes: keepAliveTimeout, advancedServiceConfigs: variables.value }))
      else
        await Result.orThrow(server.updateModelConfigs({ keepAliveTimeout }))
      // More chats at the same time may need more context.
      if (configs.parallelSequences !== storedConfigs.parallelSequences)
        await regenerateModelConfigs()
    }))
  }

  // Injects the open form, so this function has to run during the setup of a component below the
  // one that provides OPEN_FORM.
  offerForm({ service: t('llamacppService'), hasChanges, canSave, save, discard })
  return { fields, originsProblem, problem: computed(() => variables.value ? undefined : t('sharedService.configs.invalidJson')) }
}
