import type { XServer } from './xServer.ts'
import { join } from 'node:path'
import { runCommand } from './runCommand.ts'
import { answer, connectToXServer } from './xServer.ts'

const ADD = 1
const REMOVE = 0
const FROM_APPLICATION = 1

/** Of the numbers in `WM_NORMAL_HINTS`: which of them count, and the least width and height. */
const HINTS = { flags: 0, leastWidth: 5, leastHeight: 6, count: 18 }
const HAS_LEAST_SIZE = 1 << 4

/** What only the window manager can do with the window of another process. */
export async function findDesktopWindow(processId: number) {
  const server = await connectToXServer()
  const window = server && await findWindowOf(server, processId)
  if (!window) {
    server?.client.close()
    return undefined
  }
  const { client, root } = server

  async function ask(message: string, data: number[]) {
    const type = await server!.atom(message)
    await answer(reply => client.SendClientMessage(root, window!, type, 32, data, reply))
  }

  return {
    /** False when the window manager cannot keep a window above others. */
    async setAbove(enabled: boolean): Promise<boolean> {
      const above = await server.atom('_NET_WM_STATE_ABOVE')
      if (!(await server.numbers(root, '_NET_SUPPORTED')).includes(above))
        return false
      await ask('_NET_WM_STATE', [enabled ? ADD : REMOVE, above, 0, FROM_APPLICATION])
      return true
    },
    async setLeastSize(width: number, height: number): Promise<void> {
      const name = 'WM_NORMAL_HINTS'
      const hints = [...await server.numbers(window, name), ...Array.from<number>({ length: HINTS.count }).fill(0)].slice(0, HINTS.count)
      hints[HINTS.flags]! |= HAS_LEAST_SIZE
      hints[HINTS.leastWidth] = width
      hints[HINTS.leastHeight] = height
      client.ChangeProperty(0, window, await server.atom(name), await server.atom('WM_SIZE_HINTS'), 32, hints)
    },
    activate: () => ask('_NET_ACTIVE_WINDOW', [FROM_APPLICATION]),
    close: () => client.close(),
  }
}

export type DesktopWindow = NonNullable<Awaited<ReturnType<typeof findDesktopWindow>>>

/** False when that process has no window. */
export async function setAboveOnWindows(processId: number, enabled: boolean): Promise<boolean> {
  const script = join(import.meta.dirname, 'windowsOnTop.ts')
  const { code } = await runCommand(process.execPath, ['--experimental-ffi', script, String(processId), String(enabled)])
  return code === 0
}

async function findWindowOf(server: XServer, processId: number): Promise<number | undefined> {
  for (const window of await server.numbers(server.root, '_NET_CLIENT_LIST')) {
    if ((await server.numbers(window, '_NET_WM_PID').catch(() => []))[0] === processId)
      return window
  }
  return undefined
}
