import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import { ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'

/** The provider whose server's models are managed; the drawer stays while it closes. */
export const managedProviderId = ref<string>()
export const isRemoteModelsOpen = ref(false)

const SERVERS_ELSEWHERE = ['ollamaRemote', 'vornRemote', 'vornPelloreProxy']

/** In the menu of providers that lead to an Ollama server elsewhere. */
export function remoteModelsMenu({ id, metadata: { providerId, extras } }: LanguageModelProvider): MenuItem[] {
  if (!SERVERS_ELSEWHERE.includes(providerId) || extras.readOnly === true || extras.placeholder === true)
    return []
  return [{
    label: t('modelHub.ollamaRegistry.open'),
    icon: 'IconOllama',
    command() {
      managedProviderId.value = id
      isRemoteModelsOpen.value = true
    },
  }]
}
