import { promiseTimeout } from '@vueuse/core'
import { useLocalAIServiceStore } from './localAIServiceStore.ts'

const PATIENCE_MS = 3000

/** Asked before the engine's models are listed. Waits a moment for an engine that is starting. */
export async function isLocalAIInstalled(): Promise<boolean> {
  const service = useLocalAIServiceStore()
  await Promise.race([service.untilSettled(), promiseTimeout(PATIENCE_MS)])
  return service.isInstalled
}
