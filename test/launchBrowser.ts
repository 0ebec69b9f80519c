import type { Browser } from 'playwright-core'
import { existsSync } from 'node:fs'
import { chromium } from 'playwright-core'
import { findBrowser } from '#main/host/browserLookup.ts'

/** Debian's browser that can show no window starts in half the time. */
const HEADLESS_SHELL = '/usr/lib/chromium/chromium-headless-shell'

export const launchBrowser = (): Promise<Browser> => chromium.launch({ executablePath: existsSync(HEADLESS_SHELL) ? HEADLESS_SHELL : findBrowser() })
