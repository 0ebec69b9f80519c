/*
 * Fills a form from the engine's info, checks the two JSON texts and the origins, and sends back
 * only what was changed. The list of changed fields drives the saving: it decides what the request
 * contains and which of the two requests is made. useEditedFields holds the typed and the stored
 * values, and offerForm gives the bar its save and discard. After a successful save the models are
 * checked before the user is told.
 */
import type { LocalAIServiceInfo } from '#shared/engines/localAI.ts'
import type { Result } from '#ui/core/result.ts'
import type { NetworkConfigs } from '../NetworkFields.vue'
import { computed } from 'vue'
import { LOCAL_AI_DEFAULT_PORT } from '#shared/engines/localAI.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { parseProviderOptions } from '#ui/models/call/request/modelParams.ts'
import { checkLocalAIModels } from '../../localAI/checkLocalAIModels.ts'
import { useLocalAIServiceStore } from '../../localAI/localAIServiceStore.ts'
import { useLocalAISetupStore } from '../../localAI/localAISetupStore.ts'
import { useEditedFields } from '../editedFields.ts'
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
  /** JSON. */
  parameters: string
}

/**
 * Missing and empty values both become an empty text, so the field stays blank instead of showing
 * "{}".
 */
const toText = (values: object = {}): string => Object.keys(values).length > 0 ? JSON.stringify(values, null, 2) : ''

/**
 * JSON is kept as text here, so that a plain comparison of each field with its stored value finds
 * the changes. Called without info, it gives the usual values for emptied numbers.
 */
function fieldsOf(info?: LocalAIServiceInfo): Fields {
  return {
    maxParallelChats: info?.maxParallelChats ?? 3,
    maxLoadedModels: info?.maxLoadedModels ?? 3,
    port: info?.port ?? LOCAL_AI_DEFAULT_PORT,
    enableNetworkAccess: info?.enableNetworkAccess ?? false,
    allowedNetworkOrigins: info?.allowedNetworkOrigins ?? '',
    allowZideZareziAccess: info?.allowZideZareziAccess ?? false,
    captureServiceLogs: info?.captureServiceLogs ?? false,
    advanced: toText(info?.advancedServiceConfigs),
    keepAliveTimeout: info?.modelConfigs?.keepAliveTimeout ?? 10,
    parameters: toText(info?.modelConfigs?.advancedConfigs),
  }
}

/** The engine's settings as they are being changed. */
export function useLocalAIForm() {
  const service = useLocalAIServiceStore()
  const setup = useLocalAISetupStore()
  const { fields, stored, hasChanges, discard, save: saveFields } = useEditedFields(() => fieldsOf(service.info))

  /** Only changed fields are saved: the port that is shown may be one to which the engine had to move for a while. */
  const changes = computed(() => Object.entries(fields.value).filter(([name, value]) => value !== stored.value[name as keyof Fields]))
  const variables = computed(() => readVariables(fields.value.advanced))
  // A blank text means no parameters and gives {}, which can be saved. Undefined stands for a text
  // that cannot be used, and blocks saving.
  const parameters = computed(() => fields.value.parameters.trim() ? parseProviderOptions(fields.value.parameters) : {})
  // During an installation saving would have to wait, and prompts with it.
  const canSave = computed(() =>
    !setup.installation && variables.value !== undefined && parameters.value !== undefined && !findWrongOrigin(fields.value.allowedNetworkOrigins),
  )

  // Fields that were not changed are undefined after the destructuring. If maxParallelChats was 5
  // and is emptied, configs is { maxParallelChats: 3 } and holds no port.
  function save(): Promise<Result<unknown>> {
    // A number that was emptied is the usual one again.
    const { advanced, keepAliveTimeout, parameters: text, ...configs } = Object.fromEntries(
      changes.value.map(([name, value]) => [name, value ?? fieldsOf()[name as keyof Fields]]),
    ) as Partial<Fields>
    // Starts from the engine's present model settings, so that changing one of the two fields
    // keeps the other. An emptied parameters text is "" and not undefined, so it still replaces
    // the old parameters, with {}.
    const modelConfigs = {
      ...service.info?.modelConfigs,
      ...keepAliveTimeout !== undefined && { keepAliveTimeout },
      ...text !== undefined && { advancedConfigs: parameters.value },
    }
    // These fields are only added to requests to the models, so the engine need not restart.
    const isForCallsAlone = changes.value.every(([name]) => name === 'parameters' || name === 'keepAliveTimeout')
    // Changing only keepAliveTimeout takes the first request. Changing the port as well takes the
    // second, which carries the model settings along, so one request is enough either way.
    return saveFields(() => isForCallsAlone
      ? service.updateModelConfigs(modelConfigs)
      : service.updateServiceConfigs({ ...configs, ...advanced !== undefined && { advancedServiceConfigs: variables.value }, modelConfigs }))
  }

  // Needs the setup of a component for which OPEN_FORM is provided, since it injects the open
  // form.
  offerForm({ service: t('localAIService'), hasChanges, canSave, save, onSaved: checkLocalAIModels, discard })
  // An empty object is truthy, so a blank field reports no problem; only undefined does.
  const problemOf = (values?: object) => values ? undefined : t('sharedService.configs.invalidJson')
  return { fields, problem: computed(() => problemOf(variables.value)), parametersProblem: computed(() => problemOf(parameters.value)) }
}
