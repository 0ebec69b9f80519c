/** Imported before a program, makes it believe that it runs on a Mac with Apple Silicon. */
for (const [name, value] of Object.entries({ platform: 'darwin', arch: 'arm64' }))
  Object.defineProperty(process, name, { value })
