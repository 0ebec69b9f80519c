import type { Accelerator } from './accelerator.ts'
import type { GlobalShortcuts } from './host.ts'
import type { XServer } from './xServer.ts'
import { parseAccelerator } from './accelerator.ts'
import { answer, connectToXServer } from './xServer.ts'

const SHIFT = 1
const CAPS_LOCK = 2
const CONTROL = 4
const ALT = 8
const NUM_LOCK = 16
const SUPER = 64
const USED_MODIFIERS = SHIFT | CONTROL | ALT | SUPER
/** A grab holds for one exact state of the keyboard, and the locks are part of it. */
const LOCK_STATES = [0, CAPS_LOCK, NUM_LOCK, CAPS_LOCK | NUM_LOCK]

const KEY_NAMES: Record<string, string> = {
  ' ': 'space',
  'esc': 'Escape',
  'enter': 'Return',
  'backspace': 'BackSpace',
  'pageup': 'Page_Up',
  'pagedown': 'Page_Down',
  'printscreen': 'Print',
  'plus': 'plus',
}

interface Grab { key: number, modifiers: number, action: () => void }

/** Keys that work while another program has the focus. Only an X server can give them here; elsewhere every one is refused. Windows has `createWindowsShortcuts`. */
export function createGlobalShortcuts(): GlobalShortcuts & { stop: () => void } {
  let connecting: Promise<XServer | undefined> | undefined
  const grabs = new Map<string, Grab>()

  async function connect() {
    // Under Wayland an X server answers too, but gets keys only for windows of its own.
    if (process.env.WAYLAND_DISPLAY)
      return undefined
    const server = await connectToXServer()
    server?.client.on('event', ({ name, keycode, buttons }) => {
      if (name !== 'KeyPress')
        return
      for (const { key, modifiers, action } of grabs.values()) {
        if (key === keycode && modifiers === (buttons & USED_MODIFIERS))
          action()
      }
    })
    return server
  }

  async function unregister(text: string) {
    const grab = grabs.get(text)
    const server = await connecting
    if (!grab || !server)
      return
    grabs.delete(text)
    await release(server, grab)
  }

  return {
    async register(text, action) {
      const accelerator = parseAccelerator(text, process.platform)
      const server = accelerator && await (connecting ??= connect())
      if (!server)
        return 'impossible'
      const key = await findKeyCode(server, accelerator.key)
      if (!key)
        return 'impossible'
      const grab = { key, modifiers: modifierMask(accelerator), action }
      const isHeld = [...grabs.values()].some(other => other.key === key && other.modifiers === grab.modifiers)
      if (isHeld)
        return 'taken'
      try {
        for (const locks of LOCK_STATES)
          await answer(reply => server.client.GrabKey(server.root, false, grab.modifiers | locks, key, 1, 1, reply))
      }
      catch {
        // Another program holds the keys, at least together with Caps Lock or Num Lock.
        await release(server, grab)
        return 'taken'
      }
      grabs.set(text, grab)
      return 'registered'
    },
    unregister,
    unregisterAll: async () => void await Promise.all([...grabs.keys()].map(unregister)),
    stop: () => void connecting?.then(server => server?.client.close()),
  }
}

async function release({ client, root }: XServer, { key, modifiers }: Grab) {
  for (const locks of LOCK_STATES)
    await answer(reply => client.UngrabKey(root, key, modifiers | locks, reply))
}

function modifierMask({ control, alt, shift, meta }: Accelerator): number {
  return (control ? CONTROL : 0) | (alt ? ALT : 0) | (shift ? SHIFT : 0) | (meta ? SUPER : 0)
}

/** 0 when the keyboard has no such key. */
async function findKeyCode({ client, min_keycode, max_keycode }: XServer, key: string): Promise<number> {
  const symbol = await findKeySymbol(key)
  const rows = await answer<number[][]>(reply => client.GetKeyboardMapping(min_keycode, max_keycode - min_keycode, reply))
  // The signs of a second layout stand behind those of the first, on other keys.
  const index = rows[0]!.map((_, level) => rows.findIndex(symbols => symbols[level] === symbol)).find(found => found >= 0) ?? -1
  return index < 0 ? 0 : index + min_keycode
}

async function findKeySymbol(key: string): Promise<number | undefined> {
  // The symbols of Latin characters are their codes.
  if (key.length === 1 && key !== ' ')
    return key.toLowerCase().codePointAt(0)
  const { default: { keySyms } } = await import('x11')
  const name = `XK_${KEY_NAMES[key.toLowerCase()] ?? key}`.toLowerCase()
  return Object.entries(keySyms).find(([candidate]) => candidate.toLowerCase() === name)?.[1].code
}
