/*
 * Holds what the desktop side last answered about lending tools, together with the latest error
 * and a busy flag, for the screens that show them. Starting and stopping each send one request and
 * give back a Result, while a refresh only reads the present state into the same refs. Whether
 * this program is a connector follows from the localUrl in that answer, so whatever empties the
 * connection info ends that status too.
 */
import type { RemoteConnection, RemoteConnectorRequest, RemoteConnectorStarted } from '#shared/channels/tools.ts'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'

interface RemoteConnectorError { kind: 'service' | 'tunneling', message: string }

/** Whether this program lends its tools and models to the web build. */
export const useRemoteConnectorStore = defineStore('remoteConnectorStore', () => {
  const remoteConnectionInfo = shallowRef<Partial<RemoteConnection> & Partial<RemoteConnectorStarted>>()
  const latestError = ref<RemoteConnectorError>()
  const isWorking = ref(false)

  /** Runs again and again, so it shows no progress: a tunnel can end by itself, and the next one has another address. */
  async function refreshRemoteConnectionInfo(): Promise<void> {
    const answer = await requireDesktopApi().sendAndReceive('tools:getRemoteConnectionInfo')
    remoteConnectionInfo.value = answer.status === 200 ? answer.data : undefined
    // A 404 with a failure tells why there is no connection. A 200, a 404 without a failure and
    // any other status clear the error.
    latestError.value = answer.status === 404 && answer.failure ? { kind: answer.failure.errorType, message: answer.failure.message } : undefined
  }

  async function fetchRemoteConnectionInfo(): Promise<void> {
    isWorking.value = true
    // The flag falls even if the request throws, and the error still reaches the caller.
    await refreshRemoteConnectionInfo().finally(() => isWorking.value = false)
  }

  function fail(kind: RemoteConnectorError['kind'], message: string) {
    latestError.value = { kind, message }
    return Result.err(new Error(message))
  }

  async function becomeRemoteConnector(request: RemoteConnectorRequest): Promise<Result<RemoteConnectorStarted>> {
    isWorking.value = true
    // Nothing of an earlier run may show while the new one starts: until the answer is in,
    // isRemoteConnector is false.
    remoteConnectionInfo.value = latestError.value = undefined
    try {
      if (!isRunningAsApp)
        return fail('service', 'This function is only available in the desktop app')
      const answer = await requireDesktopApi().sendAndReceive('tools:becomeRemoteConnector', request)
      // Only 'tunneling' is kept as a kind of its own; any other error type counts as 'service'.
      if (answer.status !== 200)
        return fail(answer.errorType === 'tunneling' ? 'tunneling' : 'service', answer.message || 'Unexpected status while becoming remote connector')
      remoteConnectionInfo.value = answer.data
      return Result.ok(answer.data)
    }
    catch (error) {
      logError('Error while becoming remote connector', error)
      return fail('service', (error instanceof Error && error.message) || 'Failed to enable Remote Service')
    }
    finally {
      isWorking.value = false
    }
  }

  async function stopBeingRemoteConnector(): Promise<Result<null>> {
    isWorking.value = true
    try {
      const { status, message } = await requireDesktopApi().sendAndReceive('tools:stopBeingRemoteConnector')
      // The connection info stays as it was, so the program still counts as a connector.
      // latestError is not set either: the caller learns of this from the Result alone.
      if (status !== 200) {
        logError('Error while stopping remote connector', message)
        return Result.err(new Error('Unexpected status while stopping remote connector'))
      }
      remoteConnectionInfo.value = latestError.value = undefined
      return Result.ok(null)
    }
    catch (error) {
      logError('Error while stopping remote connector', error)
      return Result.err(new Error('Failed to stop remote connector'))
    }
    finally {
      isWorking.value = false
    }
  }

  return {
    remoteConnectionInfo,
    latestError,
    isWorking,
    isRemoteConnector: computed(() => Boolean(remoteConnectionInfo.value?.localUrl)),
    refreshRemoteConnectionInfo,
    fetchRemoteConnectionInfo,
    becomeRemoteConnector,
    stopBeingRemoteConnector,
  }
})
