export type CaptureErrorCode = 'capture-failed' | 'empty-thumbnail' | 'no-screen-source' | 'permission-denied'

/** Sizes in pixels. */
export interface CaptureDisplay { id: string, label: string, width: number, height: number, isPrimary: boolean }
export interface CaptureWindow { id: string, label: string }

export interface CaptureRequest {
  /** "interactive": the user draws a region; "quickRegion": the same with the tool of macOS. */
  mode?: 'display' | 'window' | 'interactive' | 'quickRegion'
  /** Without one, or when it is gone, the primary display. */
  displayId?: string
  windowId?: string
}

interface CaptureFailure { success: false, errorCode: CaptureErrorCode, error: string }

export type CaptureAnswer
  = | { success: true, dataUrl: string }
    /** The code is missing when the user has cancelled. */
    | { success: false, canceled: boolean, errorCode?: CaptureErrorCode, error: string }

export interface CaptureRequests {
  'desktop:listCaptureDisplays': () => { success: true, displays: CaptureDisplay[] } | CaptureFailure & { displays: [] }
  'desktop:listCaptureWindows': () => { success: true, windows: CaptureWindow[] } | CaptureFailure & { windows: [] }
  'desktop:captureScreenshot': (request?: CaptureRequest) => CaptureAnswer
}
