import type { UiAnswer } from './uiFiles.ts'
import { hash } from 'node:crypto'
import { isolationHeaders } from './pagePolicy.ts'

/**
 * Runs functions that users wrote, in a worker: it has no page, no network and no storage, and ends with
 * the frame that shows this page. Function and data come by message.
 */
const script = `
  const answerWithRun = 'onmessage = async ({ data }) => {'
    + 'try { postMessage({ result: await run(data) }) }'
    + 'catch (error) { postMessage({ error: String(error?.message ?? error) }) }'
    + '}'
  addEventListener('message', ({ source, data: { id, body, given } }) => {
    if (source !== parent || parent === window)
      return
    const answer = message => parent.postMessage({ id, ...message }, '*')
    const code = 'const run = async ({ data, placeholders }) => {\\n' + body + '\\n}\\n' + answerWithRun
    const worker = new Worker(URL.createObjectURL(new Blob([code], { type: 'text/javascript' })))
    worker.onmessage = ({ data }) => answer(data)
    worker.onerror = ({ message }) => answer({ error: message || 'The function cannot be read' })
    worker.postMessage(given)
  })
  parent.postMessage({ isReady: true }, '*')
`

const policy = `sandbox allow-scripts; default-src 'none'; script-src 'sha256-${hash('sha256', script, 'base64')}' blob:; worker-src blob:; frame-ancestors 'self'`

export const SANDBOX_PATH = '/sandbox.html'

export const sandboxPage: UiAnswer = {
  status: 200,
  headers: { ...isolationHeaders, 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-cache', 'Content-Security-Policy': policy, 'Referrer-Policy': 'no-referrer' },
  body: `<!doctype html><script>${script}</script>`,
}
