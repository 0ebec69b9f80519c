/**
 * The page shows text that models and web sites wrote and can reach files and processes, so no
 * script runs that is not a file of ours. Pictures and requests go anywhere the user's work does.
 */
const contentSecurityPolicy = [
  'default-src \'self\'',
  'script-src \'self\' \'wasm-unsafe-eval\'',
  'style-src \'self\' \'unsafe-inline\'',
  'img-src \'self\' data: blob: http: https:',
  'media-src \'self\' data: blob: http: https:',
  'font-src \'self\' data:',
  'connect-src \'self\' data: blob: http: https: ws: wss:',
  'worker-src \'self\' blob:',
  'frame-src \'self\' data: blob: http: https:',
  'object-src \'none\'',
  'base-uri \'self\'',
  'form-action \'self\'',
  'frame-ancestors \'self\'',
].join('; ')

/** With these two the page may share memory between its threads. */
export const isolationHeaders = {
  'Cross-Origin-Embedder-Policy': 'credentialless',
  'Cross-Origin-Opener-Policy': 'same-origin',
}

/** The page that runs users' functions brings a policy of its own, which forbids far more. */
const sandboxPolicy = 'sandbox allow-scripts; frame-ancestors \'self\''

export function pageHeaders(path: string) {
  return {
    'Content-Security-Policy': path.endsWith('sandbox.html') ? sandboxPolicy : contentSecurityPolicy,
    'Referrer-Policy': 'no-referrer',
  }
}
