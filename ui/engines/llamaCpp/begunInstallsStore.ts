/*
 * Builds the store of begun `LlamaCppInstall` requests with `defineBegunInstalls`.
 */
import type { LlamaCppInstall } from './llamaCppModelsStore.ts'
import { defineBegunInstalls } from '../jobs/begunInstalls.ts'

export const useBegunInstallsStore = defineBegunInstalls<LlamaCppInstall>('llamaCpp')
