import type { ProviderCredentials, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { ProviderDefinition } from '../providers/providerDefinitions.ts'
import { isWebAddress } from '#ui/core/texts/webAddresses.ts'

/** What the form edits. */
export interface ProviderFormState {
  name: string
  credentials: ProviderCredentials
  models: ProviderModelEntry[]
  extras: Record<string, unknown>
}

/** What the editor of custom headers says about its rows. */
export interface CustomHeadersState { hasHeaders: boolean, valid: boolean, error?: string }

interface ProviderFormCheck {
  definition: ProviderDefinition
  state: ProviderFormState
  headers: CustomHeadersState
  isEditing: boolean
  /** Fills in the variables of the active environment. */
  substitute: (text: string) => string
}

/** By field, the key of the text that says what to do. */
export type ProviderFormProblems = Partial<Record<keyof ProviderCredentials | 'name' | 'inferenceEndpoint' | 'customHeaders' | 'models', string>>

export const PROVIDER_NAME_LIMIT = 200

const TEXTS = 'modelHub.languageModelsProviders.providerForm.problem'
/** A mistake that is shown at once. The other problems only name what is still missing. */
export const ODD_CHARACTER = `${TEXTS}.oddCharacter`
const isBlank = (value: unknown): boolean => typeof value !== 'string' || value.trim() === ''

/** Amazon's pages show the names of its regions beside their codes. */
export const isRegionCode = (text: string): boolean => /^[a-z]{2}(?:-[a-z]+)+-\d+$/.test(text.trim())

export function isCredentialRequired(
  { takesHeaders, credentialRequirements }: ProviderDefinition,
  key: keyof ProviderCredentials,
  headers: CustomHeadersState,
): boolean {
  if (credentialRequirements?.[key] === false)
    return false
  return !(takesHeaders && key === 'apiKey' && headers.valid && headers.hasHeaders)
}

function missingCredentials({ definition, state: { credentials }, headers }: ProviderFormCheck): (keyof ProviderCredentials)[] {
  const needed: (keyof ProviderCredentials)[] = definition.id === 'amazonBedrock'
    ? ['region', ...(credentials.authMode === 'apiKey' ? ['apiKey'] as const : ['accessKeyId', 'secretAccessKey'] as const)]
    : (Object.keys(definition.credentials ?? {}) as (keyof ProviderCredentials)[]).filter(key => isCredentialRequired(definition, key, headers))
  return needed.filter(key => isBlank(credentials[key]))
}

/** A key that was copied while it was masked, or that a text program has prettified, cannot be sent at all. */
const SECRETS = ['apiKey', 'token', 'accessKeyId', 'secretAccessKey', 'sessionToken'] as const
const hasOddCharacter = (secret: string) => /[^\x21-\x7E]/.test(secret.trim())

/** What keeps a provider from being saved; nothing when it can be. */
export function findProviderFormProblems(check: ProviderFormCheck): ProviderFormProblems {
  const { definition, state, headers, isEditing, substitute } = check
  const problems: ProviderFormProblems = {}
  if (state.name.trim().length > PROVIDER_NAME_LIMIT)
    problems.name = `${TEXTS}.name`

  if (!headers.valid)
    problems.customHeaders = `${TEXTS}.headers`

  for (const key of SECRETS) {
    if (hasOddCharacter(substitute(state.credentials[key] ?? '')))
      problems[key] = ODD_CHARACTER
  }

  // A server that is reached by its own address may need neither key nor a list of models.
  const { inferenceEndpoint } = state.extras
  const needsEndpoint = definition.extras?.inferenceEndpoint !== undefined
  if (needsEndpoint || !isBlank(inferenceEndpoint)) {
    if (isBlank(inferenceEndpoint) || !isWebAddress(substitute(String(inferenceEndpoint))))
      problems.inferenceEndpoint = `${TEXTS}.endpoint`
    return problems
  }
  for (const key of missingCredentials(check))
    problems[key] = `${TEXTS}.required`
  if (definition.id === 'amazonBedrock' && !problems.region && !isRegionCode(substitute(state.credentials.region ?? '')))
    problems.region = `${TEXTS}.region`
  if (!isEditing && !state.models.length)
    problems.models = `${TEXTS}.models`
  return problems
}
