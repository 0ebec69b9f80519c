interface BrowserFlagOptions {
  profilePath: string
  name: string
  /** The page's steady origin and the port where it is really served. */
  uiOrigin: string
  uiPort: number
  hasWebSecurity: boolean
  isRoot: boolean
  isHeadless: boolean
  bounds?: { x?: number, y?: number, width: number, height: number }
}

/** A port to which browsers never connect. */
const NOWHERE = 'http://127.0.0.1:9/'

/** Empty, so that nothing of the page runs before its script is in place. */
export const firstAddress = (name: string): string => `data:text/html,${encodeURIComponent(`<title>${name}</title>`)}`

/** The driver's usual flags are left out: some turn off the isolation of frames, others slow the page down. */
export function browserFlags({ profilePath, name, uiOrigin, uiPort, hasWebSecurity, isRoot, isHeadless, bounds }: BrowserFlagOptions): string[] {
  const flags = [
    `--user-data-dir=${profilePath}`,
    // The desktop groups windows, and finds their icon, by this name.
    `--class=${name}`,
    `--host-resolver-rules=MAP ${new URL(uiOrigin).host} 127.0.0.1:${uiPort}`,
    // Without this flag a bar across the page warns of the rule above.
    '--test-type',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    // Keeps the browser from reporting who is signed in, and on what machine. Rules for host names do not hold behind a proxy.
    `--gaia-url=${NOWHERE}`,
    `--component-updater=url-source=${NOWHERE}`,
    '--disable-default-apps',
    '--disable-extensions',
    '--disable-sync',
    '--disable-breakpad',
    '--disable-crash-reporter',
    '--disable-domain-reliability',
    '--disable-search-engine-choice-screen',
    '--hide-crash-restore-bubble',
    // Keep a browser on Windows from starting itself anew with fewer rights: we could no longer steer it.
    '--do-not-de-elevate',
    '--edge-skip-compat-layer-relaunch',
    // Streams and timers go on while the window is covered or minimised.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    // The page's storage holds what the user is typing. Without this flag it may reach the disk a minute later, and be lost in a crash.
    '--enable-aggressive-domstorage-flushing',
    // A busy frame with somebody else's scripts must not hold up the page.
    '--enable-features=IsolateSandboxedIframes',
    '--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,NetworkTimeServiceQuerying',
    // Else the browser may ask for the keyring's password before it shows anything.
    '--password-store=basic',
  ]
  if (isRoot)
    flags.push('--no-sandbox')
  if (!hasWebSecurity)
    flags.push('--disable-web-security')
  if (isHeadless)
    flags.push('--headless=new', '--hide-scrollbars', '--mute-audio')
  if (bounds) {
    flags.push(`--window-size=${bounds.width},${bounds.height}`)
    if (bounds.x !== undefined && bounds.y !== undefined)
      flags.push(`--window-position=${bounds.x},${bounds.y}`)
    flags.push(`--app=${firstAddress(name)}`)
  }
  return flags
}
