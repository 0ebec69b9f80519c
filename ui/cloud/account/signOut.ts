import { requireDesktopApi } from '#ui/core/desktop.ts'
import { stopJobsWritingInto } from '#ui/core/jobs.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useAccountSessionStore } from './accountSessionStore.ts'

/** Among the places that jobs write into. */
export const ACCOUNT = 'account'

/** What is on its way to the team ends first, while its record can still be taken back. */
export async function signOut(): Promise<void> {
  await stopJobsWritingInto(place => place === ACCOUNT)
  await requireDesktopApi().doSsoLogout()
  await useAccountSessionStore().refresh()
  // The team's models go with the account. Nobody waits for that: it may be a load of the models that found the account refused.
  void useLanguageModelsRegistryStore().loadLanguageModels(true)
}
