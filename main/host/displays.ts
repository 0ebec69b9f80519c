import type { Display, Rectangle } from './host.ts'
import type { XServer } from './xServer.ts'
import { answer, connectToXServer } from './xServer.ts'

interface Monitor { name: string, area: Rectangle, isPrimary: boolean }

interface ScreenLayout {
  GetScreenResourcesCurrent: (root: number, reply: (error: Error | null, resources: { outputs: number[], config_timestamp: number }) => void) => void
  GetOutputInfo: (output: number, time: number, reply: (error: Error | null, info: { crtc: number, name: string }) => void) => void
  GetCrtcInfo: (crtc: number, time: number, reply: (error: Error | null, area: Rectangle) => void) => void
  GetOutputPrimary: (root: number, reply: (error: Error | null, output: number) => void) => void
}

export async function listDisplays(): Promise<Display[]> {
  if (process.platform !== 'linux')
    return listWithSystemTools()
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

/** The desktop names one work area for all monitors together. */
export function toDisplays(monitors: Monitor[], workArea: Rectangle | undefined): Display[] {
  const hasPrimary = monitors.some(({ isPrimary }) => isPrimary)
  return monitors.map(({ name, area, isPrimary }, index) => ({
    id: index + 1,
    label: name,
    workArea: (workArea && intersect(area, workArea)) ?? area,
    size: { width: area.width, height: area.height },
    scaleFactor: 1,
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
  const whole = { name: 'Screen', area: { x: 0, y: 0, width: screen[0]!.pixel_width, height: screen[0]!.pixel_height }, isPrimary: true }
  const layout = await answer<unknown>(reply => client.require('randr', reply)).catch(() => undefined) as ScreenLayout | undefined
  if (!layout)
    return [whole]
  const { outputs, config_timestamp: time } = await answer<{ outputs: number[], config_timestamp: number }>(reply => layout.GetScreenResourcesCurrent(root, reply))
  const primary = await answer<number>(reply => layout.GetOutputPrimary(root, reply))
  const monitors: Monitor[] = []
  for (const output of outputs) {
    const { crtc, name } = await answer<{ crtc: number, name: string }>(reply => layout.GetOutputInfo(output, time, reply))
    if (!crtc)
      continue
    const { x, y, width, height } = await answer<Rectangle>(reply => layout.GetCrtcInfo(crtc, time, reply))
    monitors.push({ name, area: { x, y, width, height }, isPrimary: output === primary })
  }
  return monitors.length > 0 ? monitors : [whole]
}

async function listWithSystemTools(): Promise<Display[]> {
  const { graphics } = await import('systeminformation')
  const { displays } = await graphics()
  return toDisplays(displays.map(display => ({
    name: display.model || display.deviceName || 'Display',
    area: {
      x: display.positionX,
      y: display.positionY,
      width: display.currentResX ?? display.resolutionX ?? 0,
      height: display.currentResY ?? display.resolutionY ?? 0,
    },
    isPrimary: display.main,
  })), undefined)
}
