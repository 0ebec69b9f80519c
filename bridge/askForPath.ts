declare global {
  /** Files whose path the desktop process is asked for right now; it looks them up here. */
  // eslint-disable-next-line vars-on-top
  var hostFiles: Map<string, File> | undefined
}

export async function askForPath(file: File, ask: (reference: string) => Promise<string>): Promise<string> {
  const files = globalThis.hostFiles ??= new Map()
  const reference = crypto.randomUUID()
  files.set(reference, file)
  try {
    return await ask(reference)
  }
  finally {
    files.delete(reference)
  }
}
