import type { BridgeSettings } from '#shared/bridgeSettings.ts'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { applicationFolder } from './identity.ts'

/** One text that a page can run before anything else. */
export async function makeBridgeScript(settings: BridgeSettings): Promise<string> {
  const bundle = await readFile(join(applicationFolder, 'dist', 'bridge.js'), 'utf8')
  return `(() => {${bundle}\nbridge.startBridge(${JSON.stringify(settings)})})()`
}
