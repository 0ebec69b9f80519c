/*
 * Runs the four passphrase dialogs of the open workspace and builds the menu entries that lead to
 * them. `openDialog` picks a dialog and empties its fields; `submit` then checks the input with
 * `passphraseProblem`, looks up the action for the dialog, calls the lock store and either shows
 * the error or closes. `lock`, and `disableProtection` while unlocked, work without a passphrase.
 * Each call of `useWorkspaceLockDialogs` makes its own dialog state, so the menu entries and the
 * dialogs on screen must use the same returned object.
 */
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { LockDialog, Passphrases } from './passphraseProblem.ts'
import { storeToRefs } from 'pinia'
import { reactive, ref, toRefs } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { passphraseProblem } from './passphraseProblem.ts'

const text = (name: string) => t(`settings.workspaceLock.${name}`)
const noPassphrases = (): Passphrases => ({ current: '', next: '', confirmation: '' })

export type WorkspaceLockDialogState = ReturnType<typeof useWorkspaceLockDialogs>

/** The passphrase lock of the open workspace for a screen that offers it; `WorkspaceLockDialogs` shows what is asked. */
export function useWorkspaceLockDialogs() {
  const store = useWorkspaceLockStore()
  const { isConfigured, isUnlocked } = storeToRefs(store)
  const toast = useAppToast()
  const { confirmAction } = useConfirmDialogs()

  const state = reactive({ dialog: 'unlock' as LockDialog, isVisible: false, error: '', errorField: 'current' as keyof Passphrases, isBusy: false })
  const passphrases = ref(noPassphrases())

  // Starting from empty fields keeps a passphrase typed into a cancelled dialog out of the next
  // one.
  function openDialog(dialog: LockDialog): void {
    passphrases.value = noPassphrases()
    Object.assign(state, { dialog, isVisible: true, error: '' })
  }

  const tell = (name: string, life = 2000) => toast.add({ severity: 'success', summary: text(name), life })

  /** Each dialog: what it runs, the message of its success, and the one of a failure that has none of its own. */
  const actions: Record<LockDialog, { run: () => Promise<Result<unknown>>, success: string, failure: string }> = {
    setup: { run: () => store.configure(passphrases.value.next), success: 'setupSuccess', failure: 'setupFailed' },
    rotate: { run: () => store.rotate(passphrases.value.current, passphrases.value.next), success: 'rotateSuccess', failure: 'rotateFailed' },
    disable: { run: () => store.disableWithPassphrase(passphrases.value.current), success: 'disableSuccess', failure: 'incorrectPassphrase' },
    unlock: { run: unlock, success: 'toastUnlocked', failure: 'incorrectPassphrase' },
  }

  // The store can answer without an error and still not have unlocked; that answer becomes an
  // error here, so `submit` has one kind of failure to handle.
  async function unlock(): Promise<Result<unknown>> {
    const unlocked = await store.unlock(passphrases.value.current)
    return unlocked.isOk && unlocked.value ? unlocked : Result.err(new Error(text('incorrectPassphrase')))
  }

  /** Closes the dialog only on success; what was typed stays for another try. */
  async function submit(): Promise<boolean> {
    // Read once: the action and its messages stay those of this dialog even if `openDialog` picks
    // another during the wait.
    const { dialog } = state
    const problem = passphraseProblem(dialog, passphrases.value)
    state.error = problem ? t(problem.message) : ''
    // What the lock itself refuses is the current passphrase, or the new one when there is none yet.
    state.errorField = problem?.field ?? (dialog === 'setup' ? 'next' : 'current')
    // This also holds back a second submit while the first is still running.
    if (problem || state.isBusy)
      return false
    const { run, success, failure } = actions[dialog]
    state.isBusy = true
    const result = await run().finally(() => state.isBusy = false)
    if (result.isErr) {
      // The store's own message wins; the text named in `actions` fills in when that is empty. A
      // failed unlock is shown in the dialog alone, without a toast.
      state.error = result.error.message || text(failure)
      if (dialog !== 'unlock')
        toast.add({ severity: 'error', summary: state.error, life: 2000 })
      return false
    }
    state.isVisible = false
    passphrases.value = noPassphrases()
    // Waited for before the answer, so a caller that gets `true` finds the lock status already
    // refreshed.
    await store.refreshLockStatus()
    tell(success, dialog === 'unlock' ? 1500 : 2000)
    return true
  }

  async function lock(): Promise<boolean> {
    if (!isConfigured.value) {
      toast.add({ severity: 'info', summary: text('unprotectedToast'), life: 2000 })
      return false
    }
    const locked = await store.lock()
    if (locked.isOk)
      tell('toastLocked', 1500)
    return locked.isOk
  }

  /** While the workspace is unlocked, this needs no passphrase, only a yes. */
  async function disableProtection(): Promise<void> {
    // A locked workspace takes the dialog instead, whose action hands the typed passphrase to
    // `disableWithPassphrase`.
    if (!isUnlocked.value)
      return openDialog('disable')
    await confirmAction({
      header: text('disableProtection'),
      message: text('disableProtectionConfirmMessage'),
      acceptLabel: text('disableProtection'),
      acceptSeverity: 'danger',
      async onConfirm() {
        const disabled = await store.disable()
        if (disabled.isOk)
          tell('disableSuccess')
        else
          toast.add({ severity: 'error', summary: disabled.error.message || text('disableFailed'), life: 2500 })
      },
    })
  }

  // `toRefs` ties each returned field to `state`, so callers can take the object apart and still
  // read and write the same state.
  return { ...toRefs(state), passphrases, isConfigured, isUnlocked, openDialog, submit, lock, disableProtection }
}

/** The entries about the lock in the menu of the open workspace. */
export function workspaceLockMenuItems({ isConfigured, isUnlocked, openDialog, lock, disableProtection }: WorkspaceLockDialogState): MenuItem[] {
  // Not configured shows only the entry that enables; configured and locked shows unlock and
  // disable; configured and unlocked shows lock, change and disable. The conditions are functions,
  // so a menu built once can follow the lock.
  const isOpen = () => isConfigured.value && isUnlocked.value
  return [
    {
      label: () => t('dotted', { label: text('enableProtection') }),
      icon: 'tabler:key',
      visible: () => !isConfigured.value,
      command: () => openDialog('setup'),
    },
    { label: () => text('lock'), icon: 'tabler:lock', visible: isOpen, command: () => void lock() },
    {
      label: () => t('dotted', { label: text('unlock') }),
      icon: 'tabler:lock-open',
      visible: () => isConfigured.value && !isUnlocked.value,
      command: () => openDialog('unlock'),
    },
    { label: () => t('dotted', { label: text('changePassphrase') }), icon: 'tabler:refresh', visible: isOpen, command: () => openDialog('rotate') },
    {
      label: () => t('dotted', { label: text('disableProtection') }),
      icon: 'tabler:lock-open-off',
      color: 'error',
      // Offered while locked too, since `disableProtection` then asks for the passphrase.
      visible: () => isConfigured.value,
      command: () => void disableProtection(),
    },
  ]
}
