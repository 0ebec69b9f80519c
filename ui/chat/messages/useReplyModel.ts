import type { MessageNode } from '../tree/messageNode.ts'
import { computed } from 'vue'
import { prettifyModelName } from '#shared/models/prettifyModelName.ts'
import { findModelLogo } from '#ui/core/constants/modelLogos.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

/** Name and picture of the model that wrote a reply, also when it has been removed since. */
export function useReplyModel(node: () => Partial<Pick<MessageNode, 'modelInfo'>>) {
  const registry = useLanguageModelsRegistryStore()
  return computed(() => {
    const { id = '', providerId = '' } = node().modelInfo ?? {}
    const { label, icon } = registry.findModelAndProvider({ modelId: id, providerId }).model?.metadata ?? {}
    return { label: label || prettifyModelName(id), icon: icon || findModelLogo(id) }
  })
}
