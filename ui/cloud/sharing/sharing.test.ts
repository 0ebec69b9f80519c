/*
 * Checks how upload errors are worded for the user, and how uploadJsonArtifact treats a repeated,
 * a cancelled and an already aborted upload. The desktop bridge is replaced by mocks, so the tests
 * decide when an upload is answered and can see what was sent.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { describeArtifactError } from './describeArtifactError.ts'
import { uploadJsonArtifact } from './uploads.ts'

vi.mock('../account/accountSessionStore.ts', () => ({ getAccountAccessToken: async () => 'key' }))

const sendAndReceive = vi.fn()
const send = vi.fn()
beforeEach(() => {
  vi.resetAllMocks()
  // runUpload subscribes to progress and unsubscribes again, so on and off have to exist although
  // no test sends progress.
  vi.stubGlobal('desktopApi', { sendAndReceive, send, on: vi.fn(), off: vi.fn() })
})

const xml = (code: string, message: string) => `<?xml version="1.0"?><Error><Code>${code}</Code><Message>${message}</Message></Error>`

// Each row pairs a raw error text with its description. The third has a line break inside the XML
// message, which must become a single space; the last must come back unchanged, although it has
// brackets like the row before it.
it.each([
  ['', ''],
  ['Error: Error: Failed to fetch', expect.stringContaining('CORS blocked')],
  [`Upload failed: 403 Forbidden ${xml('AccessDenied', 'Access\n Denied')}`, 'Access Denied (AccessDenied)'],
  [`Error: HTTP 400 Bad Request ${xml('PermanentRedirect', 'Use the other endpoint')}`, expect.stringContaining('region mismatch')],
  ['Upload failed: 301 Moved Permanently', expect.stringContaining('region mismatch')],
  ['Presign failed: 403 Forbidden', 'Forbidden'],
  ['HTTP 429 Too Many {"error":{"message":"Quota exceeded"}}', 'Quota exceeded'],
  ['HTTP 502 Bad Gateway <h1>502</h1> (proxy is down)', 'proxy is down'],
  ['"Handbook (old)" is a classic stack', '"Handbook (old)" is a classic stack'],
])('says what is meant by "%s"', (text, description) => {
  expect(describeArtifactError(new Error(text))).toEqual(description)
})

const tool = { teamId: 'platform', artifactType: 'tool', scope: 'single', itemId: 'pager', name: 'Pager', data: {} } as const

it('uploads an item once at a time, and stops it where it runs', async () => {
  const answer = Promise.withResolvers<unknown>()
  sendAndReceive.mockReturnValueOnce(answer.promise)
  const controller = new AbortController()
  const uploading = uploadJsonArtifact({ ...tool, signal: controller.signal })
  // The first call began earlier and has entered its id in the running set by the time the second
  // one checks it.
  await expect(uploadJsonArtifact(tool)).rejects.toThrow('already')
  controller.abort()
  // Abort listeners run synchronously, so the cancel message has been sent as soon as abort()
  // returns.
  expect(send.mock.calls).toEqual([['artifacts:cancelUpload', { itemId: 'pager' }]])
  await expect(uploading).rejects.toMatchObject({ name: 'AbortError', message: 'Upload aborted' })
  // The caller was released by the abort, but the id stays taken until the desktop process
  // answers.
  await expect(uploadJsonArtifact(tool)).rejects.toThrow('already')
  answer.resolve({ ok: false, failed: 1, errors: [] })
  await answer.promise

  // ok is true here, yet failed is 1: both have to be right for an upload to count as done.
  sendAndReceive.mockResolvedValue({ ok: true, failed: 1, errors: [{ error: 'Cancelled' }] })
  await expect(uploadJsonArtifact(tool)).rejects.toMatchObject({ name: 'AbortError' })
  sendAndReceive.mockClear()
  await expect(uploadJsonArtifact({ ...tool, signal: controller.signal })).rejects.toMatchObject({ name: 'AbortError' })
  // A signal aborted beforehand ends the call before anything reaches the desktop process.
  expect(sendAndReceive).not.toHaveBeenCalled()
})
