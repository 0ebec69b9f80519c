/*
 * Mirrors the lock of the active workspace in reactive values and wraps the lock's actions so that
 * screens follow them. The truth stays in the database and in the state in memory;
 * `refreshLockStatus` copies it here when the active workspace changes and after actions that
 * affect it. Successful actions also send a message on the event bus for listeners elsewhere.
 */
import { useEventBus } from '@vueuse/core'
import { defineStore } from 'pinia'
import { computed, ref, watch } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { useWorkspacesStore } from '../workspaces/workspacesStore.ts'
import * as lock from './workspaceLock.ts'

/** Whether the open workspace has a passphrase and is locked, for the screens. */
export const useWorkspaceLockStore = defineStore('workspaceLockStore', () => {
  const workspaces = useWorkspacesStore()
  const isStatusReady = ref(false)
  const isConfigured = ref(false)
  const isUnlocked = ref(false)
  // False until the first refresh is done, because both values start as false; `isStatusReady`
  // tells that apart from a workspace that is really open.
  const isWorkspaceLocked = computed(() => isConfigured.value && !isUnlocked.value)

  async function refreshLockStatus() {
    const configured = await lock.isWorkspacePassphraseConfigured()
    // A failed read shows as not configured, but the failed result is still returned to the
    // caller.
    isConfigured.value = configured.isOk && configured.value
    isUnlocked.value = isConfigured.value && lock.isWorkspaceUnlocked()
    isStatusReady.value = true
    return configured
  }

  const announce = () => useEventBus(BUS_MESSAGES.SYNC_ENCRYPTION_STATUS).emit()

  /** An action of the lock with what follows its success. */
  function action<A extends unknown[], R extends { isOk: boolean }>(run: (...args: A) => Promise<R>, ...afterwards: (() => unknown)[]) {
    return async (...args: A): Promise<R> => {
      const result = await run(...args)
      if (result.isOk) {
        // The steps run one after another in the order given, each awaited, and none runs after a
        // failure. Thus `lock` refreshes the values before it announces, while `configure`
        // announces first.
        for (const step of afterwards)
          await step()
      }
      return result
    }
  }

  async function unlock(passphrase: string) {
    const result = await lock.unlockWorkspace(passphrase)
    // A wrong passphrase is a successful result holding `false`, so `isOk` alone is not enough.
    // That is why this does not go through `action`, which looks only at `isOk`.
    if (result.isOk && result.value) {
      await refreshLockStatus()
      announce()
      workspaces.clearPendingLockedWorkspaceSwitch()
    }
    return result
  }

  // `immediate` loads the status when the store is created, before any switch of workspace.
  watch(() => workspaces.activeWorkspace?.id, () => void refreshLockStatus(), { immediate: true })

  return {
    isStatusReady,
    isConfigured,
    isUnlocked,
    isWorkspaceLocked,
    configure: action(lock.configureWorkspacePassphrase, announce, refreshLockStatus),
    disable: action(lock.disableWorkspaceLock, announce, refreshLockStatus),
    disableWithPassphrase: action(lock.disableWorkspaceLockWithPassphrase, announce, refreshLockStatus),
    lock: action(lock.lockWorkspace, refreshLockStatus, announce),
    refreshLockStatus,
    rotate: action(lock.rotateWorkspacePassphrase, announce),
    unlock,
  }
})
