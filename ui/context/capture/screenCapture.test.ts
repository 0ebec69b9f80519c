/*
 * Runs the capture code against a faked desktop channel, attachment store and toast, to see what
 * is stored, what the user is told and what the caller gets. The names of screenshot files are
 * checked separately, as they depend only on their arguments.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { screenshotFileName } from './screenshotFile.ts'

const addAttachmentFiles = vi.fn(async (_files: File[], _options: object) => ({ isOk: true }))
vi.mock('../store/splitAttachmentsStore.ts', () => ({ useSplitAttachmentsStore: () => ({ attachmentsStore: { addAttachmentFiles } }) }))

const toasts = vi.fn()
vi.mock('#ui/core/notices/toast.ts', () => ({ useAppToast: () => ({ add: toasts }) }))

const sendAndReceive = vi.fn()
vi.stubGlobal('desktopApi', { sendAndReceive })
/**
 * Loaded only after `desktopApi` is stubbed, so that modules evaluated by this import already find
 * it. A static import would be hoisted above the stub.
 */
const { useScreenCapture } = await import('./useScreenCapture.ts')
// The tests read the first recorded call and count calls, so calls of an earlier test must not
// remain.
beforeEach(() => void vi.clearAllMocks())

describe('screenshots as attachments', () => {
  it('adds the picture to its split', async () => {
    sendAndReceive.mockResolvedValue({ success: true, dataUrl: `data:image/png;base64,${btoa('picture')}` })
    // `interactive` asks for no list of screens first, so one mocked answer is enough.
    await useScreenCapture('split').captureScreenshotAttachment({ mode: 'interactive', folderId: 'f' })
    const [[file], options] = addAttachmentFiles.mock.calls[0]!
    expect([file!.name, file!.type, await file!.text(), options]).toEqual([expect.stringMatching(/^Screenshot-.*Z\.png$/), 'image/png', 'picture', { source: 'screenshot', folderId: 'f' }])
  })

  it.each([
    ['says nothing when the user cancelled', { success: false, canceled: true, error: 'Screenshot capture canceled' }, true, undefined],
    ['tells how to allow it when the system refused', { success: false, canceled: false, errorCode: 'permission-denied', error: 'denied' }, false, 'warn'],
    ['tells why it failed', { success: false, canceled: false, errorCode: 'capture-failed', error: 'Selected window is no longer available' }, false, 'error'],
  ])('%s', async (_, answer, isOk, severity) => {
    // Without a request the mode is `display`, which loads the lists while no screen is known.
    // Those channels need an answer of their own shape, or the capture would not be reached.
    sendAndReceive.mockImplementation(async channel => channel === 'desktop:captureScreenshot' ? answer : { success: true, displays: [], windows: [] })
    const capture = useScreenCapture('split')
    expect((await capture.captureScreenshotAttachment()).isOk).toBe(isOk)
    expect(toasts.mock.calls[0]?.[0].severity).toBe(severity)
    expect([addAttachmentFiles.mock.calls.length, capture.isCapturing.value]).toEqual([0, false])
  })

  it.each([
    [{ mode: 'display', displayId: 'gone' }, 'Wall-2-Screenshot-'],
    [{ mode: 'window', windowId: 'w' }, 'a-b-c.txt-Screenshot-'],
    [{ mode: 'quickRegion' }, 'Screenshot-'],
  ] as const)('names the file of %o', (request, start) => {
    // The unknown id `gone` falls back to the primary screen, not to the first. In `../a/b: c.txt`
    // each run of other characters becomes one dash, giving `..-a-b-c.txt`, and then the leading
    // dots and dash go.
    const targets = { displays: [{ id: '1', label: 'First', width: 1, height: 1, isPrimary: false }, { id: '2', label: 'Wall 2', width: 1, height: 1, isPrimary: true }], windows: [{ id: 'w', label: '../a/b: c.txt' }] }
    expect(screenshotFileName(request, targets, new Date(0))).toBe(`${start}1970-01-01T00-00-00-000Z.png`)
  })
})
