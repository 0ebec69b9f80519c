import { stopJobsWritingInto } from '#ui/core/background/jobs.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useAccountSessionStore } from './accountSessionStore.ts'

/** Names the account among the places that jobs write into. */
export const ACCOUNT = 'account'

/** Stops uploads to the team first, while their records can still be deleted. */
export async function signOut(): Promise<void> {
  await stopJobsWritingInto(place => place === ACCOUNT)
  await requireDesktopApi().doSsoLogout()
  await useAccountSessionStore().refresh()
  // Removes the team's models. Not awaited: a load of the models may have led to this sign-out, and would wait for itself.
  void useLanguageModelsRegistryStore().loadLanguageModels(true)
}
