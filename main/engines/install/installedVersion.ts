/** Tells which version of an engine is here. Its program is asked once, until there is another one. */
export function createInstalledVersion(ask: () => Promise<string | undefined>) {
  let version: Promise<string | undefined> | undefined
  const forget = () => {
    version = undefined
  }
  return {
    forget,
    async read(): Promise<string | undefined> {
      version ??= ask()
      const found = await version
      if (found === undefined)
        forget()
      return found
    },
  }
}
