import type { RequestInit } from 'undici'
import type { UsageAgentId } from '#shared/agents/accountUsage.ts'
import { readFile, realpath, rm, stat, writeFile } from 'node:fs/promises'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { renamePatiently } from '#main/shell/system/files.ts'

/** Why the usage cannot be told, with the status for the page. */
export class UsageError extends Error {
  status: number

  constructor(status: number, message: string) {
    super(message)
    this.status = status
  }
}

export const percentOf = (value: unknown): number => typeof value === 'number' && Number.isFinite(value) ? Math.min(100, Math.max(0, Math.round(value))) : 0

/** One of the files in which an agent's program keeps its login or settings; nothing when there is none. */
export async function readAgentFile<T>(path: string, agentId: UsageAgentId): Promise<T | undefined> {
  const text = await readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT')
      return undefined
    throw error
  })
  if (text === undefined)
    return undefined
  try {
    return JSON.parse(text) as T
  }
  catch {
    // The parser's own message would quote the file, which may hold a login.
    throw new UsageError(500, `Failed to parse ${path}. Run \`${agentId}\` to sign in again.`)
  }
}

/** The agent's program goes on with the renewed login: the old one may not work any more. */
export async function writeAgentFile(path: string, content: object): Promise<void> {
  const target = await realpath(path)
  const unfinished = `${target}.${crypto.randomUUID()}`
  try {
    await writeFile(unfinished, `${JSON.stringify(content, null, 2)}\n`, { mode: (await stat(target)).mode & 0o777, flush: true })
    await renamePatiently(unfinished, target)
  }
  catch (error) {
    await rm(unfinished, { force: true })
    throw error
  }
}

interface Question extends RequestInit { service: string, limitMs: number }

/** These services answer briefly, so `limitMs` holds for the whole answer. */
export async function askService<T>(address: string, { service, limitMs, ...init }: Question): Promise<T> {
  try {
    const response = await outsideFetch(address, {
      ...init,
      headers: { accept: 'application/json', ...init.headers as Record<string, string> },
      signal: AbortSignal.timeout(limitMs),
    })
    if (response.ok)
      return await response.json() as T
    await response.body?.cancel()
    throw new UsageError(response.status, `${service} returned ${response.status}.`)
  }
  catch (error) {
    if (error instanceof UsageError)
      throw error
    const { name, message, cause } = error as Error
    throw new UsageError(name === 'TimeoutError' ? 504 : 502, `${service} cannot be reached: ${(cause as Error | undefined)?.message || message}`)
  }
}
