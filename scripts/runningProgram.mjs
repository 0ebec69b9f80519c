import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { createConnection } from 'node:net'
import { join } from 'node:path'

const ANSWER_TIMEOUT = 2000

/** Each program that runs from this folder keeps a note there, with the address at which later starts reach it. */
const notesFolder = root => join(root, 'dist', 'running')

export function readNotes(root) {
  try {
    return readdirSync(notesFolder(root)).map(name => join(notesFolder(root), name))
  }
  catch {
    return []
  }
}

/** Brings a running program's window to the front and answers its greeting; nothing when none runs. */
export async function greetRunningProgram(root) {
  for (const note of readNotes(root)) {
    const greeting = await greet(readFileSync(note, 'utf8'))
    if (greeting !== undefined)
      return greeting
    removeNote(note)
  }
  return undefined
}

/** Removes the note of a program that was killed. */
function removeNote(note) {
  try {
    rmSync(note, { force: true })
  }
  catch {
    // The note belongs to another user.
  }
}

/** What a program answers at the address; nothing when none does. */
export function greet(address) {
  return new Promise((resolve) => {
    let answer = ''
    const socket = createConnection(address)
    socket.setEncoding('utf8')
    socket.setTimeout(ANSWER_TIMEOUT, () => socket.destroy())
    socket.on('error', () => resolve(undefined))
    socket.once('connect', () => {
      socket.write('[]\n')
      socket.on('data', text => answer += text)
      socket.once('close', () => resolve(answer.split('\n')[1] ?? ''))
    })
  })
}
