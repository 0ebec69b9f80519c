/*
 * Takes screenshots through the desktop program and adds them to the attachments of one owner. A
 * capture loads the screens if needed, asks the desktop for a picture, turns it into a file and
 * hands that to the owner's store. The lists and the busy flag live at module level, so all owners
 * share them and only one capture runs at a time. Failures are thrown inside, caught as a `Result`
 * by the outer functions and reported there once.
 */
import type { CaptureDisplay, CaptureErrorCode, CaptureRequest, CaptureWindow } from '#shared/channels/capture.ts'
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { useLocalStorage } from '@vueuse/core'
import { computed, readonly, ref, shallowRef } from 'vue'
import { isDesktopMac, isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError, logWarn } from '#ui/core/log/log.ts'
import { tellDone, useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSplitAttachmentsStore } from '../store/splitAttachmentsStore.ts'
import { readDataUrl, screenshotFileName } from './screenshotFile.ts'

class CaptureError extends Error {
  /**
   * Lets `report` tell a refusal by the system from other failures, without reading the message.
   */
  readonly code?: CaptureErrorCode

  constructor({ error, errorCode }: { error: string, errorCode?: CaptureErrorCode }) {
    super(error)
    this.code = errorCode
  }
}

/** The system refused, and only the user can change that. */
const isScreenshotPermissionError = (error: unknown): boolean => error instanceof CaptureError && error.code === 'permission-denied'

const displays = shallowRef<CaptureDisplay[]>([])
const windows = shallowRef<CaptureWindow[]>([])
/**
 * Shared by all owners: a capture begun in one split also blocks the others.
 */
const isCapturing = ref(false)
/** macOS asks its user at the first capture, who should know why. It holds for this machine. */
const isEnabledHere = useLocalStorage(SETTINGS_KEYS.ATTACHMENTS_STUDIO.CAPTURE_ENABLED, false)

async function loadCaptureDisplays(): Promise<void> {
  const answer = await requireDesktopApi().sendAndReceive('desktop:listCaptureDisplays')
  // Taken over before the check, so a failed answer replaces the old list too.
  displays.value = answer.displays
  if (!answer.success)
    throw new CaptureError(answer)
}

async function loadCaptureWindows(): Promise<void> {
  const answer = await requireDesktopApi().sendAndReceive('desktop:listCaptureWindows')
  windows.value = answer.windows
  if (!answer.success)
    throw new CaptureError(answer)
}

/**
 * Fails only when the screens cannot be listed; a failure with the windows is logged and their
 * list may stay empty.
 */
async function loadTargets(): Promise<void> {
  await loadCaptureDisplays()
  // Some desktops do not list their windows.
  await loadCaptureWindows().catch((error: Error) => logWarn('Failed to load screenshot capture windows', error.message))
}

function report(error: Error): void {
  logError('Failed to capture screenshot attachment', error)
  const isRefused = isScreenshotPermissionError(error)
  useAppToast().add({
    severity: isRefused ? 'warn' : 'error',
    summary: t(isRefused ? 'warning' : 'error'),
    detail: isRefused ? t('attachments.captureScreenshot.permissionHelp') : translateDesktopError(error.message) || t('attachments.captureScreenshot.failed'),
    // Help with the system's settings stays until the user closes it.
    life: isRefused ? undefined : 5000,
  })
}

/** Pictures of the screen as attachments of a split or form. Only the desktop program can take them. */
export function useScreenCapture(ownerId: string) {
  /** Answers nothing when the user has cancelled. */
  async function takeScreenshot({ mode = 'display', displayId, windowId }: CaptureRequest): Promise<File | undefined> {
    // Looks for screens only now: some systems ask the user for permission each time.
    if (mode === 'display' && displays.value.length === 0)
      await loadTargets()
    const answer = await requireDesktopApi().sendAndReceive('desktop:captureScreenshot', { mode, displayId, windowId })
    if (answer.success)
      return readDataUrl(answer.dataUrl, screenshotFileName({ mode, displayId, windowId }, { displays: displays.value, windows: windows.value }))
    // A cancelled capture throws nothing and falls through to undefined, which the caller turns
    // into a success with no attachments.
    if (!answer.canceled)
      throw new CaptureError(answer)
  }

  async function captureScreenshotAttachment({ folderId, ...request }: CaptureRequest & { folderId?: string } = {}): Promise<Result<AttachmentRow[]>> {
    // A second call while one is running gets an error but no toast, and leaves the flag to the
    // first.
    if (isCapturing.value)
      return Result.err(new Error('Screenshot capture is already in progress'))
    isCapturing.value = true
    // `Result.from` catches what is thrown, so the next line clears the flag after a failure as
    // well. Otherwise one failed capture would block all later ones.
    const taken = await Result.from(() => takeScreenshot(request))
    // Cleared before the file is stored, so the flag covers the taking of the picture and not the
    // adding.
    isCapturing.value = false
    if (taken.isErr) {
      report(taken.error)
      return Result.err(taken.error)
    }
    return taken.value
      ? useSplitAttachmentsStore(ownerId).attachmentsStore.addAttachmentFiles([taken.value], { source: 'screenshot', folderId })
      : Result.ok([])
  }

  // Reports a failed load to the user and answers whether it worked, so callers need not handle
  // errors.
  async function refresh(load: () => Promise<void>): Promise<boolean> {
    const loaded = await Result.from(load)
    loaded.isErr && report(loaded.error)
    return loaded.isOk
  }

  return {
    isSupported: isRunningAsApp,
    isQuickRegionSupported: isDesktopMac,
    /** Until then only `enable` is offered. */
    isEnabled: computed(() => !isDesktopMac || isEnabledHere.value),
    isCapturing: readonly(isCapturing),
    displays: readonly(displays),
    windows: readonly(windows),
    async enable() {
      // A failed attempt stores false, so on a Mac `isEnabled` stays or becomes false until
      // `enable` succeeds. Loading the lists is what makes the first request to the system.
      isEnabledHere.value = await refresh(loadTargets)
      if (isEnabledHere.value)
        tellDone(t('attachments.captureScreenshot.enableSuccess'), 5000)
    },
    // Loads the screens alone; unlike in `loadTargets`, a failure to list windows below is shown
    // to the user.
    refreshDisplays: () => refresh(loadCaptureDisplays),
    refreshWindows: () => refresh(loadCaptureWindows),
    captureScreenshotAttachment,
  }
}
