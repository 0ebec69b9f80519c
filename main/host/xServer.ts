import type { Reply, XDisplay } from 'x11'

export interface XServer extends XDisplay {
  root: number
  atom: (name: string) => Promise<number>
  /** The 32-bit numbers of a window's property; none when it is not set. */
  numbers: (window: number, property: string) => Promise<number[]>
}

/** Nothing when no X server answers. */
export async function connectToXServer(): Promise<XServer | undefined> {
  if (process.platform !== 'linux' || !process.env.DISPLAY)
    return undefined
  const { default: x11 } = await import('x11')
  const display = await new Promise<XDisplay | undefined>((resolve) => {
    const client = x11.createClient((error, connected) => resolve(error ? undefined : connected))
    // Later errors have no effect here: a window was gone when it was asked, or the server is.
    client.on('error', () => resolve(undefined))
  })
  if (!display)
    return undefined

  const { client } = display
  const root = display.screen[0]!.root
  const atom = (name: string) => answer<number>(reply => client.InternAtom(false, name, reply))
  return {
    ...display,
    root,
    atom,
    async numbers(window, property) {
      const name = await atom(property)
      const { data } = await answer<{ data: Buffer }>(reply => client.GetProperty(0, window, name, 0, 0, 1000, reply))
      return Array.from({ length: Math.floor(data.length / 4) }, (_, index) => data.readUInt32LE(index * 4))
    },
  }
}

/** Turns the answer of one request into a promise. */
export function answer<T = void>(request: (reply: Reply<T>) => void): Promise<T> {
  return new Promise((resolve, reject) => request((error, value) => {
    if (error)
      reject(error)
    else
      resolve(value)
    return true
  }))
}
