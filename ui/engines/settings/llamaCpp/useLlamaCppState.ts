/*
 * Derives what the panel shows from two stores: the setup store tells of a running installation,
 * the service store of the server itself. The phase is worked out first, and the addresses depend
 * on it.
 */
import type { ComputedRef } from 'vue'
import type { EngineState } from '../engineState.ts'
import { computed } from 'vue'
import { useLlamaCppServiceStore } from '../../llamaCpp/llamaCppServiceStore.ts'
import { useLlamaCppSetupStore } from '../../llamaCpp/llamaCppSetupStore.ts'
import { labelOfBuild } from './llamaCppBuilds.ts'

/** What the panel shows of the server; nothing until the desktop process has answered. */
export function useLlamaCppState(): ComputedRef<EngineState | undefined> {
  const server = useLlamaCppServiceStore()
  const setup = useLlamaCppSetupStore()

  // The first match wins, so the order matters: an installation outranks whatever the server
  // reports.
  const phase = computed<EngineState['phase']>(() => {
    if (setup.installation)
      return setup.installation.isUpdate || server.isInstalled ? 'updating' : 'installing'
    // While the program starts it does not know yet what is installed.
    if (server.info?.isStarting)
      return 'starting'
    if (!server.isInstalled)
      return 'notInstalled'
    // Saving, removing and restarting count as starting too, even if the last info still says
    // running. While stopping, the phase follows that info.
    if (server.work && server.work !== 'stop')
      return 'starting'
    return server.isRunning ? 'running' : 'stopped'
  })

  return computed(() => {
    const { info } = server
    if (!info)
      return undefined
    const { port, deviceNetworkHost, enableNetworkAccess, serviceVersion, variant, modelsPath } = info
    // Taken from the phase and not from server.isRunning, so that no address is shown while a
    // running server is saving its settings.
    const isRunning = phase.value === 'running'
    return {
      engine: 'llamacpp',
      phase: phase.value,
      percent: setup.installation?.percent,
      version: serviceVersion,
      variant: labelOfBuild(variant),
      endpoint: isRunning ? `http://localhost:${port}` : undefined,
      networkEndpoint: isRunning && enableNetworkAccess && deviceNetworkHost ? `http://${deviceNetworkHost}:${port}` : undefined,
      modelsPath,
      problem: server.problem || undefined,
    }
  })
}
