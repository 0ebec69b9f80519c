import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { Result } from '#ui/core/result.ts'
import { splitInferenceEndpoint } from '#ui/models/providers/splitInferenceEndpoint.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

/** Deletes a model from the Ollama server that has it. */
export function deleteOllamaModel(modelId: string, { metadata: { extras, credentials } }: LanguageModelProvider): Promise<Result<undefined>> {
  return Result.from(async () => {
    const { baseURL, token } = splitInferenceEndpoint(String(extras.inferenceEndpoint ?? ''))
    if (!baseURL)
      throw new Error('Inference endpoint not found')
    const key = token ?? credentials?.apiKey
    const response = await (getDesktopFetch() ?? fetch)(`${baseURL}/api/delete`, {
      method: 'DELETE',
      headers: { 'Content-Type': 'application/json', ...key && { Authorization: `Bearer ${key}` } },
      body: JSON.stringify({ model: modelId }),
    })
    if (!response.ok) {
      const { error } = await response.json().catch(() => ({})) as { error?: string }
      throw new Error(error ?? 'Failed to delete model')
    }
    await useLanguageModelsRegistryStore().loadLanguageModels(true)
    return undefined
  })
}
