/*
 * Checks which failures yield advice to install the runtime: on win32 the exit code of a missing
 * library or a failed dlopen names the installer for the arch, other cases give undefined.
 */
import { expect, it } from 'vitest'
import { whenRuntimeMissing } from './missingRuntime.ts'

it.each([
  ['win32', 'x64', 3221225781, 'vc_redist.x64.exe'],
  ['win32', 'arm64', 'ERR_DLOPEN_FAILED', 'vc_redist.arm64.exe'],
  ['win32', 'x64', 1, undefined],
  ['linux', 'x64', 'ERR_DLOPEN_FAILED', undefined],
] as const)('on %s %s, %s tells of %s', (platform, arch, code, installer) => {
  expect(whenRuntimeMissing(Object.assign(new Error('The specified module could not be found'), { code }), { platform, arch })?.message.match(/vc_\S+/)?.[0]).toBe(installer)
})
