import type { MessageNode } from '../tree/messageNode.ts'
import { computed } from 'vue'
import { prettifyModelName } from '#shared/models/prettifyModelName.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { findModelLogo } from '#ui/models/avatar/modelLogos.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

type Reply = Partial<Pick<MessageNode, 'modelInfo'>>

/** Name and picture of the model that wrote a reply, also when it has been removed since. */
export function modelOfReply({ modelInfo }: Reply) {
  const { id = '', providerId = '' } = modelInfo ?? {}
  const { label, icon } = useLanguageModelsRegistryStore().findModelAndProvider({ modelId: id, providerId }).model?.metadata ?? {}
  return { label: label || prettifyModelName(id), icon: icon || findModelLogo(id) }
}

/** The name over a reply. */
export function authorOfReply(reply: Pick<MessageNode, 'modelInfo' | 'extras'>): string {
  return reply.extras?.personaContext?.name || modelOfReply(reply).label || t('message.assistant')
}

export const useReplyModel = (node: () => Reply) => computed(() => modelOfReply(node()))
