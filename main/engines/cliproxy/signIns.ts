import type { ChildProcess } from 'node:child_process'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { CodingService, ZivuCLIProxyDeviceCode, ZivuCLIProxySignInEnd } from '#shared/engines/cliProxy.ts'
import { spawn } from 'node:child_process'
import { dirname } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { LOGIN_FLAGS, usesDeviceCode } from './codingServices.ts'
import { hasNewCredential } from './credentialFiles.ts'
import { proxyEnvironment } from './proxyFiles.ts'
import { findDeviceCode, findVerificationAddress } from './signInOutput.ts'

/** A sign-in that cannot begin ends within this time. */
const START_GRACE_MS = 1000
const END_GRACE_MS = 1500
const OUTPUT_LIMIT = 64 * 1024

export interface SignIn {
  service: CodingService
  /** As the caller has named it. */
  name: string
  authDir: string
}

interface SignInsOptions {
  program: string
  configPath: string
  onCode: (code: ZivuCLIProxyDeviceCode) => void
  /** Called whether the sign-in has succeeded or failed. */
  onEnd: (end: ZivuCLIProxySignInEnd) => Promise<void>
  log: DesktopLogger
}

/** The processes that sign in to coding services, one for each service. They go on until the user is done in the browser. */
export function createSignIns({ program, configPath, onCode, onEnd, log }: SignInsOptions) {
  const running = new Map<CodingService, { child: ChildProcess, end: Promise<unknown> }>()
  /** Ended by this program, which is no failure. */
  const ended = new WeakSet<ChildProcess>()

  /** The process alone: the browser that it has opened belongs to the user. */
  async function endSignIn(service: CodingService): Promise<void> {
    const signIn = running.get(service)
    for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
      if (!signIn || running.get(service) !== signIn)
        return
      ended.add(signIn.child)
      signIn.child.kill(signal)
      await Promise.race([signIn.end, wait(END_GRACE_MS)])
    }
  }

  /** Passes codes and addresses on to the user. Nothing of the output gets into the log. */
  function follow({ stdout, stderr }: ChildProcess, { service, name }: SignIn): void {
    let text = ''
    let told = ''
    for (const stream of [stdout!, stderr!]) {
      stream.setEncoding('utf8').on('data', (piece: string) => {
        text = (text + piece).slice(-OUTPUT_LIMIT)
        const deviceCode = usesDeviceCode(service) ? findDeviceCode(text) : ''
        const verificationUrl = findVerificationAddress(text) ?? null
        const found = `${deviceCode} ${verificationUrl}`
        if (deviceCode === undefined || (!deviceCode && !verificationUrl) || found === told)
          return
        told = found
        onCode({ serviceName: name, deviceCode, verificationUrl })
      })
    }
  }

  return {
    endAll: async () => void await Promise.all([...running.keys()].map(endSignIn)),

    /** `begun` settles when the sign-in has begun. */
    async start(signIn: SignIn, signal: AbortSignal): Promise<{ begun: Promise<void> }> {
      const { service, name, authDir } = signIn
      await endSignIn(service)
      signal.throwIfAborted()
      const startTime = Date.now()
      // Standard input stays open: the program may ask for something, and takes an end for an answer.
      const child = spawn(program, [LOGIN_FLAGS[service], '--config', configPath], {
        env: proxyEnvironment(),
        cwd: dirname(program),
        detached: process.platform !== 'win32',
        windowsHide: true,
        stdio: 'pipe',
      })
      follow(child, signIn)
      const end = new Promise<string>((resolve) => {
        child.once('error', error => resolve(error.message))
        child.once('exit', (code, killedBy) => resolve(`code=${code}, signal=${killedBy ?? 'none'}`))
      }).then(async (reason) => {
        const isSignedIn = await hasNewCredential(authDir, service, startTime)
        log.info(`The sign-in to ${service} has ended ${isSignedIn ? 'well' : `without credentials (${reason})`}`)
        await onEnd({ service, hasFailed: !isSignedIn && !ended.has(child) })
        if (running.get(service)?.child === child)
          running.delete(service)
        return isSignedIn ? undefined : reason
      })
      running.set(service, { child, end })

      const begun = Promise.race([end, wait(START_GRACE_MS)]).then((reason) => {
        if (reason !== undefined)
          throw new Error(`Zivu CLI Proxy OAuth helper exited before starting authorization for ${name} (${reason})`)
      })
      return { begun }
    },
  }
}
