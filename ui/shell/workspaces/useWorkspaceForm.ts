/*
 * Holds the state of one form that creates a workspace or edits an existing one, and sends it to
 * the workspaces store. `prepare` must run at each opening: it fills the fields and marks a new
 * opening, and whether it got a workspace decides later whether `submit` updates or creates. Both
 * ways pass `canSend` first and make their store calls through `send`, which turns thrown and
 * returned errors into one `Result`. Because a call can outlast the opening that started it,
 * results touch the form only through `whileShown`. Success ends in a toast, deferred when the
 * page is refreshed.
 */
import type { WorkspaceRow } from '#ui/data/schema/schema.ts'
import type { PaletteColor } from '#ui/kit/appearance/colors.ts'
import type { CatalogueIcon } from '#ui/kit/icons/iconCatalogue.ts'
import { storeToRefs } from 'pinia'
import { computed, ref, watch } from 'vue'
import { mayLeavePage, runJob } from '#ui/core/background/jobs.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { deferToast } from '#ui/core/notices/deferredToast.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useAppRefresh } from '#ui/core/page/useAppRefresh.ts'
import { Result } from '#ui/core/result.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { workspaceCopies } from '#ui/data/workspaces/workspaceCopies.ts'
import { resolveDefaultWorkspacesFolder } from '#ui/data/workspaces/workspaceFolders.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { toPaletteColor } from '#ui/kit/appearance/colors.ts'
import { suggestNewWorkspaceIcon, toCatalogueIcon } from '#ui/kit/icons/iconCatalogue.ts'
import { workspaceNameProblem } from './workspaceNameProblem.ts'

const FALLBACK_ICON = 'tabler:home-2'
const text = (name: string) => t(`workspaces.workspaceForm.${name}`)

/** What the system said; the database client wraps it in its own words. */
const innermostMessage = ({ message, cause }: Error): string => cause instanceof Error ? innermostMessage(cause) : message

/** Makes a workspace, or changes the name and look of one. */
export function useWorkspaceForm(hide: () => void) {
  const store = useWorkspacesStore()
  const { isConfigured: hasPassphrase } = storeToRefs(useWorkspaceLockStore())
  const toast = useAppToast()
  const { refresh } = useAppRefresh()

  const edited = ref<WorkspaceRow>()
  const name = ref('')
  const icon = ref<CatalogueIcon | null>(null)
  const iconColor = ref<PaletteColor | null>(null)
  const copied = ref<string[]>([])
  /** A folder of the user's choice; empty: the usual one, or where the edited workspace lies. */
  const parentPath = ref('')
  const defaultParentPath = ref<string>()
  const locationError = ref<string>()
  const isAttempted = ref(false)
  const isSubmitting = ref(false)
  let openings = 0

  const problem = computed(() => workspaceNameProblem(name.value, store.workspaces, edited.value))
  /** An untouched form does not scold. */
  const nameError = computed(() =>
    problem.value && !isSubmitting.value && (isAttempted.value || name.value.trim()) ? t(problem.value.key, problem.value.values) : undefined,
  )

  // A copy of encrypted rows could never be read in the new workspace.
  watch(hasPassphrase, () => hasPassphrase.value && (copied.value = []))

  // Runs at the assignment itself: a queued watcher would fire later and wipe an error set right
  // after the path in the same tick.
  watch(parentPath, () => (locationError.value = undefined), { flush: 'sync' })

  // Finds the folder that applies when the user chose none: where the edited workspace lies, as
  // the desktop process reports it, or the usual one for a new workspace. A failure is only logged
  // and leaves `defaultParentPath` unset.
  async function resolveDefaultLocation(workspace?: WorkspaceRow): Promise<void> {
    const folder = await Result.from(async () => workspace
      ? (await requireDesktopApi().sendAndReceive('workspaceStorage:locationGet', { slug: workspace.slug })).parentPath
      : resolveDefaultWorkspacesFolder())
    if (edited.value !== workspace)
      return
    if (folder.isOk)
      defaultParentPath.value = folder.value
    else
      logError('Failed to resolve the default workspace folder', folder.error)
  }

  async function prepare(workspace?: WorkspaceRow): Promise<void> {
    openings++
    edited.value = workspace
    name.value = workspace?.name ?? ''
    icon.value = (workspace ? toCatalogueIcon(workspace.colorIcon?.name) : suggestNewWorkspaceIcon()) ?? toCatalogueIcon(FALLBACK_ICON)
    iconColor.value = toPaletteColor(workspace?.colorIcon?.color)
    // Only a new workspace starts with ticked copies, and with a passphrase set none is ticked,
    // for the same reason as at the watcher above.
    copied.value = workspace || hasPassphrase.value ? [] : workspaceCopies().filter(({ isPreselected }) => isPreselected).map(({ id }) => id)
    parentPath.value = ''
    defaultParentPath.value = undefined
    isAttempted.value = false
    // The fields above are set before this first wait, so the form can be shown while the list and
    // the folder still load. Outside the app the second entry is `false`, which `Promise.all`
    // takes as already done.
    await Promise.all([store.ensureLoaded(), isRunningAsApp && resolveDefaultLocation(workspace)])
  }

  async function chooseLocation(): Promise<void> {
    const folder = parentPath.value.trim() || defaultParentPath.value
    const answer = await Result.from(() =>
      requireDesktopApi().sendAndReceive('openDialog', 'showOpenDialog', { title: text('chooseLocation'), properties: ['openDirectory'], folder }),
    )
    if (answer.isErr)
      locationError.value = text('chooserFailed')
    else if (!answer.value.canceled && answer.value.filePaths[0])
      parentPath.value = answer.value.filePaths[0]
  }

  // The outer `Result` catches what `run` throws, the inner one is what it answers; callers get a
  // single one to test. The flag falls in both cases.
  async function send<T>(run: () => Promise<Result<T>>): Promise<Result<T>> {
    isSubmitting.value = true
    const result = await Result.from(run).finally(() => isSubmitting.value = false)
    return result.isOk ? result.value : Result.err(result.error)
  }

  // Also marks the attempt, which lets `nameError` show a problem in a field still left empty.
  // While an earlier call is running the answer is no, so a double click sends once.
  function canSend(): boolean {
    isAttempted.value = true
    return !isSubmitting.value && !problem.value
  }

  /** Runs `act` only if the form is still open for the same workspace. */
  function whileShown() {
    // Keeps the count from the start of an action: begun at opening 1, its `act` is skipped once
    // `prepare` has raised the count to 2, even for the same workspace.
    const opening = openings
    return (act: () => void) => opening === openings && act()
  }

  const look = () => ({ name: name.value.trim(), colorIcon: { color: iconColor.value?.color, name: icon.value?.icon ?? '' } })
  const success = (detail: string) => ({ severity: 'success' as const, summary: t('done'), detail: text(`${detail}.detail`), life: 3000 })

  function fail(detail: string, error: Error): void {
    logError(text(`${detail}.detail`), error)
    toast.add({ severity: 'error', summary: text(`${detail}.detail`), detail: innermostMessage(error), life: 8000 })
  }

  async function moveFolder(id: string): Promise<boolean> {
    const folder = parentPath.value.trim()
    if (!folder)
      return true
    const onForm = whileShown()
    const moved = await send(() => runJob({ name: text('moving'), canStop: false }, () => store.relocateWorkspace(id, folder)))
    if (moved.isErr) {
      onForm(() => locationError.value = t('workspaces.workspaceForm.locationFailed', { reason: innermostMessage(moved.error) }))
      fail('moveErrorMessage', moved.error)
    }
    return moved.isOk
  }

  async function update({ id, name: oldName }: WorkspaceRow): Promise<void> {
    // Both are taken before the first wait, since `prepare` may refill the fields for another
    // workspace while files move.
    const [changes, onForm] = [look(), whileShown()]
    // The move comes first; when it fails, the name and look stay unsaved too and the form is not
    // hidden.
    if (!canSend() || !await moveFolder(id))
      return
    // Only a new name for the open workspace counts: changes to another workspace, or to the icon
    // alone, are saved without a refresh.
    const isOpenRenamed = id === store.activeWorkspace?.id && changes.name !== oldName
    // A new name needs a reload of the page.
    if (isOpenRenamed && !await mayLeavePage())
      return
    const updated = await send(() => store.updateWorkspace(id, changes))
    if (updated.isErr)
      return fail('updateErrorMessage', updated.error)
    onForm(hide)
    if (!isOpenRenamed)
      return toast.add(success('updateSuccessMessage'))
    // The refresh would take a normal toast with it, so this one is kept for the page that
    // follows.
    deferToast(success('updateSuccessMessage'))
    refresh()
  }

  async function create(isOpened: boolean): Promise<void> {
    const onForm = whileShown()
    if (!canSend() || (isOpened && !await mayLeavePage()))
      return
    const tablesToCopy = workspaceCopies().filter(({ id }) => copied.value.includes(id)).flatMap(({ tables }) => tables)
    const input = { ...look(), tablesToCopy, storageParentPath: parentPath.value.trim() || undefined }
    const created = await send(() => isOpened ? store.createWorkspaceAndSwitch(input) : store.createWorkspaceOnly(input))
    if (created.isErr) {
      if (input.storageParentPath)
        onForm(() => locationError.value = t('workspaces.workspaceForm.locationFailed', { reason: innermostMessage(created.error) }))
      return fail('createErrorMessage', created.error)
    }
    onForm(hide)
    if (!isOpened)
      return toast.add(success('createSuccessMessage'))
    deferToast(success('createAndSwitchSuccessMessage'))
    refresh('/')
  }

  return {
    edited,
    name,
    nameError,
    icon,
    iconColor,
    copied,
    hasPassphrase,
    parentPath,
    defaultParentPath,
    locationError,
    isSubmitting,
    prepare,
    chooseLocation,
    create,
    // Without an edited workspace, submitting creates one and opens it; `create(false)` makes it
    // and stays in the present one.
    submit: () => edited.value ? update(edited.value) : create(true),
  }
}
