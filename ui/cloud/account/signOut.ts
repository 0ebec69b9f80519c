import { requireDesktopApi } from '#ui/core/desktop.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useAccountSessionStore } from './accountSessionStore.ts'

/** The team's models go with the account. Nobody waits for that: it may be a load of the models that found the account refused. */
export async function signOut(): Promise<void> {
  await requireDesktopApi().doSsoLogout()
  await useAccountSessionStore().refresh()
  void useLanguageModelsRegistryStore().loadLanguageModels(true)
}
