/*
 * Runs one child process for each shortcut and reads its output by line: the first line settles
 * the outcome of `register`, and each later "pressed" calls the action. `endings` keeps, by the
 * text of the shortcut, how to end the process of each registered one.
 */
import type { GlobalShortcuts, ShortcutOutcome } from './host.ts'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { parseAccelerator } from './accelerator.ts'

/** Keys that work while another program has the focus. For each, a process of its own waits in `windowsKeys.ts`: Windows gives the keys back when that one ends. */
export function createWindowsShortcuts(): GlobalShortcuts & { stop: () => void } {
  const endings = new Map<string, () => Promise<unknown>>()

  async function unregister(text: string) {
    // Needs the same text as `register`; an unknown one does nothing.
    const end = endings.get(text)
    endings.delete(text)
    await end?.()
  }

  return {
    async register(text, action) {
      const accelerator = parseAccelerator(text, process.platform)
      if (!accelerator)
        return 'impossible'
      const { alt, control, shift, meta, key } = accelerator
      // Control and Shift give 2 | 4 = 6.
      const modifiers = (alt ? 1 : 0) | (control ? 2 : 0) | (shift ? 4 : 0) | (meta ? 8 : 0)
      const waiting = spawn(process.execPath, ['--experimental-ffi', join(import.meta.dirname, 'windowsKeys.ts'), key, String(modifiers)], {
        stdio: ['ignore', 'pipe', 'ignore'],
        windowsHide: true,
      })
      // A process that cannot be started rejects here, which counts as ended, too.
      const hasEnded = once(waiting, 'close').catch(() => {})
      const outcome = await new Promise<ShortcutOutcome>((resolve) => {
        createInterface({ input: waiting.stdout }).on('line', line => line === 'pressed' ? action() : resolve(line as ShortcutOutcome))
        // Answers for a process that ends without a word. After an outcome this has no effect,
        // since a promise settles once.
        void hasEnded.then(() => resolve('impossible'))
      })
      if (outcome === 'registered') {
        endings.set(text, () => {
          waiting.kill()
          return hasEnded
        })
      }
      return outcome
    },
    unregister,
    // The keys are copied first, because `unregister` deletes from the map.
    unregisterAll: async () => void await Promise.all([...endings.keys()].map(unregister)),
    stop() {},
  }
}
