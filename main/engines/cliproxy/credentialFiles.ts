import type { CodingService, ZivuCLIProxyAuthService } from '#shared/engines/cliProxy.ts'
import { readdir, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { CODING_SERVICES, findCodingService } from '#shared/engines/cliProxy.ts'

/** The proxy names its files after the service, and then after the account, which may hold such a word as well. */
const SERVICE_IN_FILE_NAME = /^(?:claude|openai|codex|iflow)|qwen|copilot|github|anti-?gravity|gemini|google|kimi/

/** Nothing when the file is damaged. The error is not logged, since it would quote the file. */
async function readCredential(path: string): Promise<{ type?: unknown } | undefined> {
  try {
    const content: unknown = JSON.parse(await readFile(path, 'utf8'))
    return typeof content === 'object' && content !== null ? content : undefined
  }
  catch {
    return undefined
  }
}

/** Who is signed in, by the files that the proxy keeps in this folder. */
export async function findCredentials(folder: string): Promise<ZivuCLIProxyAuthService[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const files = entries.filter(entry => entry.isFile() && /\.json$/i.test(entry.name)).map(({ name }) => name).sort()
  const found = await Promise.all(files.map(async (authFile) => {
    const credential = await readCredential(join(folder, authFile))
    const type = typeof credential?.type === 'string' ? credential.type : ''
    const providerKey = findCodingService(type) ?? findCodingService(SERVICE_IN_FILE_NAME.exec(authFile.toLowerCase())?.[0] ?? '')
    return providerKey ? [{ name: CODING_SERVICES[providerKey], providerKey, authenticated: credential !== undefined, authFile }] : []
  }))
  return found.flat()
}

async function filesOf(folder: string, service?: CodingService) {
  return (await findCredentials(folder)).filter(({ providerKey }) => !service || providerKey === service)
}

/** Whether a sign-in that began at `since` has stored a login. The proxy's exit code does not tell. */
export async function hasNewCredential(folder: string, service: CodingService, since: number): Promise<boolean> {
  const files = (await filesOf(folder, service)).filter(({ authenticated }) => authenticated)
  const times = await Promise.all(files.map(({ authFile }) => stat(join(folder, authFile)).then(({ mtimeMs }) => mtimeMs, () => 0)))
  return times.some(time => time >= since)
}

/** Signs out all accounts of one service or of all, and fails only after it has tried each. Returns whether there were any. */
export async function removeCredentials(folder: string, service?: CodingService): Promise<boolean> {
  const files = await filesOf(folder, service)
  const outcomes = await Promise.allSettled(files.map(({ authFile }) => rm(join(folder, authFile), { force: true })))
  const failure = outcomes.find(({ status }) => status === 'rejected') as PromiseRejectedResult | undefined
  if (failure)
    throw new Error(`Failed to sign out: ${(failure.reason as Error).message}`)
  return files.length > 0
}
