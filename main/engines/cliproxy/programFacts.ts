import type { CodingService } from '#shared/engines/cliProxy.ts'
import { execFile } from 'node:child_process'
import { dirname } from 'node:path'
import { promisify } from 'node:util'
import { supportedServices } from './codingServices.ts'
import { proxyEnvironment } from './proxyFiles.ts'

const PATIENCE_MS = 5000

/** All that the program prints, even when it fails. */
async function ask(program: string, option: string): Promise<string> {
  const { stdout = '', stderr = '' } = await promisify(execFile)(program, [option], {
    env: proxyEnvironment(),
    cwd: dirname(program),
    windowsHide: true,
    timeout: PATIENCE_MS,
  })
    .catch((error: { stdout?: string, stderr?: string }) => error)
  return `${stdout}\n${stderr}`
}

/** What the installed program tells of itself. */
export async function describeProgram(program: string): Promise<{ version: string | null, services: CodingService[] }> {
  const [about, help] = await Promise.all(['-v', '-h'].map(option => ask(program, option)))
  const version = /CLIProxyAPI Version:\s*([^\s,]+)/i.exec(about!)?.[1] ?? null
  return { version, services: supportedServices(help, version) }
}
