/*
 * Builds a callable provider from a stored record. Environment variables are filled into the
 * credentials and addresses first, and a missing one stops the build before the vendor is created
 * or the models are listed. Calls then use the filled values, while the metadata keeps the
 * credentials and extras as they are stored. Whatever throws on the way comes back as an error
 * result.
 */
import type { EnvironmentVariable } from '#ui/data/environments/environmentConfig.ts'
import type { ProviderCredentials } from '#ui/data/schema/modelInfo.ts'
import type { ProviderRecord } from '../records/providerRecord.ts'
import type { LanguageModelProvider } from './languageModelProvider.ts'
import { Result } from '#ui/core/result.ts'
import { describeMissingVariables } from '#ui/data/environments/foreignVariables.ts'
import { substituteEnvVars } from '#ui/data/environments/substituteEnvVars.ts'
import { normalizeModelParams } from '../call/request/modelParams.ts'
import { listProviderModels } from '../discovery/listProviderModels.ts'
import { isLocalHost } from '../registry/isLocalHost.ts'
import { mergeRegistryModels } from './mergeRegistryModels.ts'
import { isOllamaCompatibleProvider } from './providerKinds.ts'
import { createVendorProvider } from './vendorProviders.ts'

/**
 * Custom headers are missing here because they are JSON text and are filled in by
 * `substituteHeaders`.
 */
const CREDENTIAL_FIELDS = ['apiKey', 'token', 'accessKeyId', 'secretAccessKey', 'sessionToken', 'region'] as const
/**
 * These fields are both filled in and checked for completeness by `requireVariables`.
 */
const EXTRA_FIELDS = ['inferenceEndpoint', 'baseURL', 'apiVersion', 'resourceName'] as const

/**
 * Returns a copy in which only the listed fields with string values are replaced; the stored
 * record stays unchanged.
 */
function substituteFields<T extends object>(record: T, fields: readonly string[], variables: EnvironmentVariable[]): T {
  const changes = Object.entries(record).filter(([field, value]) => fields.includes(field) && typeof value === 'string')
  return { ...record, ...Object.fromEntries(changes.map(([field, value]) => [field, substituteEnvVars(value as string, variables)])) }
}

/** An address whose variable is empty stays as it is written: without one, the vendor itself would be asked. */
function substituteExtras(extras: Record<string, unknown>, variables: EnvironmentVariable[]): Record<string, unknown> {
  const filled = substituteFields(extras, EXTRA_FIELDS, variables)
  // If the variable in `baseURL` turns out to be blank, the trimmed text is empty and the stored
  // text is put back, so `requireVariables` gets to see the unfilled address.
  return Object.fromEntries(Object.entries(filled).map(([field, value]) => [field, typeof value === 'string' && !value.trim() ? extras[field] : value]))
}

/** Each value is filled in separately: quotes in a variable would break the JSON text. */
function substituteHeaders(customHeaders: string, variables: EnvironmentVariable[]): string {
  // Text that is not valid JSON throws here and so fails the build.
  const headers = Object.entries(JSON.parse(customHeaders) as Record<string, string>)
  return JSON.stringify(Object.fromEntries(headers.map(([name, value]) => [name, substituteEnvVars(String(value), variables)])))
}

function substituteCredentials(credentials: ProviderCredentials, variables: EnvironmentVariable[]): ProviderCredentials {
  const { customHeaders } = credentials
  // The headers are spread last to replace the unfilled ones. Empty or absent headers are not
  // parsed at all.
  return {
    ...substituteFields(credentials, CREDENTIAL_FIELDS, variables),
    ...customHeaders ? { customHeaders: substituteHeaders(customHeaders, variables) } : {},
  }
}

/** A local server may need no key: only its address has to be complete. */
function requireVariables(credentials: ProviderCredentials, extras: Record<string, unknown>): void {
  const address = EXTRA_FIELDS.map(field => extras[field])
  // Only `inferenceEndpoint` decides whether the server is local. For any other host the
  // credentials have to be complete as well.
  const missing = describeMissingVariables(isLocalHost(String(extras.inferenceEndpoint)) ? address : [address, credentials])
  if (missing)
    throw new Error(missing)
}

interface BuildOptions {
  /** Custom logos of this record's models, by model id. */
  modelLogos?: Record<string, string>
}

/** Turns a stored record into a provider whose models can be called. */
export function buildLanguageModelProvider(
  record: ProviderRecord,
  environmentVariables: EnvironmentVariable[] = [],
  { modelLogos }: BuildOptions = {},
): Promise<Result<LanguageModelProvider>> {
  return Result.from(async () => {
    const { id, name, providerId: vendorId, logo, createdAt } = record
    const storedCredentials = (record.credentials ?? {}) as ProviderCredentials
    const storedExtras = (record.extras ?? {}) as Record<string, unknown>
    const credentials = substituteCredentials(storedCredentials, environmentVariables)
    const extras = substituteExtras(storedExtras, environmentVariables)
    requireVariables(credentials, extras)

    // Neither call needs the other's result, so both run at once.
    const [vendor, listed] = await Promise.all([
      createVendorProvider(vendorId, { credentials, extras }),
      listProviderModels({ ...record, credentials, extras }),
    ])
    if (!vendor)
      throw new Error('Failed to create provider')
    // `unwrap` throws if the models could not be listed, so there is no provider without its list.
    const models = mergeRegistryModels({ factoryModels: listed.unwrap(), recordModels: record.models, extras, modelLogos, recordLogo: logo })
    // Looked up when a model is requested, in the merged list; other vendors get no size at all.
    const sizeOf = (modelId: string) =>
      isOllamaCompatibleProvider(vendorId) ? { maxContextSize: models.find(({ id }) => id === modelId)?.metadata.maxContextSize } : {}
    // The choice is read from the stored record, not from the merged models, and counts for Azure
    // only.
    const usesResponses = (modelId: string) => vendorId === 'azure' && record.models?.find(model => model.id === modelId)?.useResponsesApi

    return {
      id,
      name,
      transformHook: async call => call,
      models: models.sort((one, other) => one.name.localeCompare(other.name)),
      metadata: {
        providerId: vendorId,
        credentials: record.credentials as ProviderCredentials | null,
        coreInferenceProvider: () => vendor,
        imageGenerationModel(modelId) {
          try {
            // `image` is preferred to `imageModel`. If the vendor has neither, calling undefined
            // throws, and the `catch` turns that into a readable error with its cause.
            return (vendor.image ?? vendor.imageModel)!(modelId)
          }
          catch (cause) {
            throw new Error(`Image generation is not supported by provider "${vendorId}"`, { cause })
          }
        },
        coreLanguageModel(modelId, settings) {
          // Comes before the check of `languageModel`, which this way does not need. The settings
          // are not passed on here.
          if (usesResponses(modelId) && vendor.responses)
            return vendor.responses(modelId)
          if (!vendor.languageModel)
            throw new Error(`Chats are not supported by provider "${vendorId}"`)
          // The size is spread last, so for Ollama it takes precedence over one from the settings.
          return vendor.languageModel(modelId, { ...normalizeModelParams(settings), ...sizeOf(modelId) })
        },
        extras: { ...storedExtras, providerTools: vendor.tools },
        logo,
      },
      ...createdAt ? { createdAt } : {},
    }
  })
}
