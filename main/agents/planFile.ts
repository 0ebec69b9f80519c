import { readFile, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { extname, join, resolve, sep } from 'node:path'

interface PlanFile { path: string, content: string }

/** The page may read what Claude has planned, and no other file by this way. */
export async function readPlanFile(wanted: string): Promise<{ status: number, message?: string, data?: PlanFile }> {
  if (!wanted?.trim())
    return { status: 400, message: 'Missing plan file path' }
  const folder = join(homedir(), '.claude', 'plans')
  const path = resolve(wanted.trim())
  if (!path.startsWith(folder + sep))
    return { status: 403, message: 'Plan file path is not allowed' }
  if (extname(path) !== '.md')
    return { status: 400, message: 'Plan file must be a markdown file' }
  try {
    // A link in that folder may lead to any file.
    if (!(await realpath(path)).startsWith(await realpath(folder) + sep))
      return { status: 403, message: 'Plan file path is not allowed' }
    return { status: 200, data: { path, content: await readFile(path, 'utf8') } }
  }
  catch (error) {
    return { status: 500, message: (error as Error).message }
  }
}
