import type { Display, Rectangle } from './host.ts'
import type { XServer } from './xServer.ts'
import { powerShell, runCommand } from './runCommand.ts'
import { answer, connectToXServer } from './xServer.ts'

interface Monitor { area: Rectangle, workArea?: Rectangle, isPrimary: boolean }

interface ScreenLayout {
  GetScreenResourcesCurrent: (root: number, reply: (error: Error | null, resources: { outputs: number[], config_timestamp: number }) => void) => void
  GetOutputInfo: (output: number, time: number, reply: (error: Error | null, info: { crtc: number }) => void) => void
  GetCrtcInfo: (crtc: number, time: number, reply: (error: Error | null, area: Rectangle) => void) => void
  GetOutputPrimary: (root: number, reply: (error: Error | null, output: number) => void) => void
}

export async function listDisplays(platform: string = process.platform): Promise<Display[]> {
  if (platform !== 'linux')
    return listWithSystemTools(platform)
  const server = await connectToXServer()
  if (!server)
    return []
  try {
    const [x = 0, y = 0, width, height] = await server.numbers(server.root, '_NET_WORKAREA')
    const workArea = width && height ? { x, y, width, height } : undefined
    return toDisplays(await listMonitors(server), workArea)
  }
  finally {
    server.client.close()
  }
}

/** X desktops name one work area for all monitors together. */
export function toDisplays(monitors: Monitor[], workArea: Rectangle | undefined): Display[] {
  const hasPrimary = monitors.some(({ isPrimary }) => isPrimary)
  return monitors.map(({ area, workArea: ownWorkArea, isPrimary }, index) => ({
    workArea: ownWorkArea ?? (workArea && intersect(area, workArea)) ?? area,
    isPrimary: hasPrimary ? isPrimary : index === 0,
  }))
}

function intersect(a: Rectangle, b: Rectangle): Rectangle | undefined {
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  const width = Math.min(a.x + a.width, b.x + b.width) - x
  const height = Math.min(a.y + a.height, b.y + b.height) - y
  return width > 0 && height > 0 ? { x, y, width, height } : undefined
}

async function listMonitors({ client, root, screen }: XServer): Promise<Monitor[]> {
  const whole = { area: { x: 0, y: 0, width: screen[0]!.pixel_width, height: screen[0]!.pixel_height }, isPrimary: true }
  const layout = await answer<unknown>(reply => client.require('randr', reply)).catch(() => undefined) as ScreenLayout | undefined
  if (!layout)
    return [whole]
  const { outputs, config_timestamp: time } = await answer<{ outputs: number[], config_timestamp: number }>(reply =>
    layout.GetScreenResourcesCurrent(root, reply),
  )
  const primary = await answer<number>(reply => layout.GetOutputPrimary(root, reply))
  const monitors: Monitor[] = []
  for (const output of outputs) {
    const { crtc } = await answer<{ crtc: number }>(reply => layout.GetOutputInfo(output, time, reply))
    if (!crtc)
      continue
    const { x, y, width, height } = await answer<Rectangle>(reply => layout.GetCrtcInfo(crtc, time, reply))
    monitors.push({ area: { x, y, width, height }, isPrimary: output === primary })
  }
  return monitors.length > 0 ? monitors : [whole]
}

const MAC_SCRIPT = `
  ObjC.import('AppKit')
  const screens = $.NSScreen.screens.js
  const whole = screens[0].frame.size.height
  const turn = ({ origin, size }) => ({ x: origin.x, y: whole - origin.y - size.height, width: size.width, height: size.height })
  JSON.stringify(screens.map((screen, index) => ({ area: turn(screen.frame), workArea: turn(screen.visibleFrame), isPrimary: index === 0 })))`
const WINDOWS_SCRIPT = `
  Add-Type -AssemblyName System.Windows.Forms
  function Turn($r) { @{ x = $r.X; y = $r.Y; width = $r.Width; height = $r.Height } }
  $screens = [System.Windows.Forms.Screen]::AllScreens
  ConvertTo-Json -Depth 3 -InputObject @($screens | ForEach-Object { @{ area = Turn $_.Bounds; workArea = Turn $_.WorkingArea; isPrimary = $_.Primary } })`

/** Both tools count as the browser does, in points and not in pixels. */
async function listWithSystemTools(platform: string): Promise<Display[]> {
  const { command, args } = platform === 'darwin' ? { command: 'osascript', args: ['-l', 'JavaScript', '-e', MAC_SCRIPT] } : powerShell(WINDOWS_SCRIPT)
  const { output } = await runCommand(command, args)
  return toDisplays(readMonitors(output), undefined)
}

/** None when the tool has failed: the window then opens at its usual size. */
function readMonitors(output: string): Monitor[] {
  try {
    return JSON.parse(output) as Monitor[]
  }
  catch {
    return []
  }
}
