import { readdir } from 'node:fs/promises'

/** Agents and their programs also take packages and settings from the folders above their own. */
const TAKEN_FROM_ABOVE = /^\.|(?:^|\.)node_modules(?:\.|$)/i

/** The entries that may be put beside other folders: a few files there would make a repository of them all, with a stranger's commands. */
export async function listArrivals(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true })
  return entries.filter(entry => entry.isDirectory() && !TAKEN_FROM_ABOVE.test(entry.name)).map(({ name }) => name)
}
