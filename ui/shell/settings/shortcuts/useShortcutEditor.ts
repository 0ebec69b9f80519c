/*
 * Runs the editing of one shortcut at a time. An edit takes a lock from the shortcuts store and
 * starts the recorder; recorded keys are checked for conflicts and saved, and a successful save or
 * a cancel ends the edit and gives the lock back. The id being edited and the release function are
 * the state these steps share. Resetting works beside this, straight on the store, without lock or
 * recorder.
 */
import type { KeyBinding } from '#ui/core/typing/keyBinding.ts'
import { onScopeDispose, ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { bindingsEqual, createPlatformBinding } from '#ui/core/typing/keyBinding.ts'
import { useKeyboardShortcutsStore } from '#ui/kit/shortcuts/keyboardShortcutsStore.ts'
import { useKeyBindingRecorder } from './useKeyBindingRecorder.ts'

/** Keys of every text field, by the names of what they do there. */
const EDITING_KEYS = { copy: 'c', paste: 'v', cut: 'x', selectAll: 'a', undo: 'z', redo: 'y' }

const text = (name: string, values?: Record<string, unknown>) => t(`keyboardShortcuts.${name}`, values)

/** Gives a shortcut other keys, or takes them away. */
export function useShortcutEditor() {
  const store = useKeyboardShortcutsStore()
  const toast = useAppToast()
  const editedId = ref<string>()
  let release: (() => void) | undefined
  const { startRecording, stopRecording } = useKeyBindingRecorder({
    onRecorded: binding => void record(binding),
    onCleared: () => void clear(),
    onCancel: stop,
  })

  const fail = (summary: string, detail?: string) => toast.add({ severity: 'error', summary, detail, life: 3000 })

  // May be called with no edit open: there is then no lock to give back.
  function stop(): void {
    stopRecording()
    editedId.value = undefined
    release?.()
    release = undefined
  }

  /** Blocks all shortcuts while the user tries keys. */
  function edit(id: string): void {
    // Another edit may still be open. Its lock must go back before `release` is overwritten, or
    // nothing could release it any more.
    stop()
    editedId.value = id
    release = store.acquireShortcutsLock('keyboard-shortcuts-settings')
    startRecording()
  }

  async function save(id: string, binding: KeyBinding | undefined): Promise<void> {
    const saved = await store.updateBinding(id, binding)
    if (saved.isErr) {
      // After a failure the edit stays open, with its id and its lock, so that the user can try
      // again.
      startRecording()
      return fail(text('error'), saved.error.message)
    }
    stop()
    toast.add({ severity: 'success', summary: text('saved'), life: 2000 })
  }

  /** If the keys are taken, tells the user by what. */
  function isFree(id: string, binding: KeyBinding): boolean {
    const [conflict] = store.findConflicts(binding, id)
    // Editing keys win over the store's conflicts: a binding equal to the platform's one for "c"
    // is reported as applicationMenu.roles.copy, even if a shortcut has it too.
    const edits = Object.entries(EDITING_KEYS).find(([, key]) => bindingsEqual(createPlatformBinding(key), binding))
    const name = edits ? `applicationMenu.roles.${edits[0]}` : conflict && store.getShortcut(conflict.shortcutId)!.name
    if (name)
      fail(text('conflictWith', { name: t(name) }))
    return !name
  }

  async function record(binding: KeyBinding): Promise<void> {
    const id = editedId.value
    if (!id)
      return
    if (isFree(id, binding))
      return save(id, binding)
    startRecording()
  }

  async function clear(): Promise<void> {
    stopRecording()
    if (editedId.value)
      await save(editedId.value, undefined)
  }

  async function reset(id: string): Promise<void> {
    // Without a default this is undefined, the value with which `clear` takes the keys away, and
    // no conflict needs checking.
    const binding = store.getShortcut(id)?.defaultBinding
    if (binding && !isFree(id, binding))
      return
    const done = await store.updateBinding(id, binding)
    if (done.isErr)
      return fail(text('error'), done.error.message)
    toast.add({ severity: 'info', summary: text('reset'), life: 2000 })
  }

  async function resetAll(): Promise<void> {
    const done = await store.resetAllBindings()
    if (done.isErr)
      return fail(text('error'), done.error.message)
    toast.add({ severity: 'info', summary: text('allReset'), life: 2000 })
  }

  // If the scope ends in the middle of an edit, the lock would otherwise stay held.
  onScopeDispose(stop)
  return {
    editedId,
    edit,
    stop,
    clear,
    reset,
    resetAll,
  }
}
