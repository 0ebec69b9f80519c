import { dlopen } from 'node:ffi'

// Runs as a process of its own on Windows, since the interface of `node:ffi` may still change.
// It puts the uppermost window of a process above all others, or back among them, and ends with 0 when that is done.

const OWNER = 4
const ABOVE_ALL = -1n
const AMONG_OTHERS = -2n
/** Leaves size, place and focus alone, and does not wait for the other process. */
const ONLY_ORDER = 0x4013

const { functions: system } = dlopen('user32.dll', {
  FindWindowExW: { arguments: ['u64', 'u64', 'u64', 'u64'], return: 'u64' },
  GetWindowThreadProcessId: { arguments: ['u64', 'buffer'], return: 'u32' },
  IsWindowVisible: { arguments: ['u64'], return: 'i32' },
  GetWindow: { arguments: ['u64', 'u32'], return: 'u64' },
  SetWindowPos: { arguments: ['u64', 'i64', 'i32', 'i32', 'i32', 'i32', 'u32'], return: 'i32' },
})

function findWindowOf(processId: number): bigint {
  const owner = Buffer.alloc(4)
  let window = 0n
  do {
    window = system.FindWindowExW(0n, window, 0n, 0n)
    system.GetWindowThreadProcessId(window, owner)
    // Menus and hints are windows, too, but belong to another one.
  } while (window && !(owner.readUInt32LE() === processId && system.IsWindowVisible(window) && system.GetWindow(window, OWNER) === 0n))
  return window
}

const [processId, isAbove] = process.argv.slice(2)
const window = findWindowOf(Number(processId))
const isDone = window !== 0n && system.SetWindowPos(window, isAbove === 'true' ? ABOVE_ALL : AMONG_OTHERS, 0, 0, 0, 0, ONLY_ORDER) !== 0
process.exitCode = isDone ? 0 : 1
