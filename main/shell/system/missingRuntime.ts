/** What Windows ends a program with that lacks one of its libraries. */
const LIBRARY_MISSING = 3221225781

/** What to say when a program or a native module did not start for want of the libraries that Windows does not bring. */
export function whenRuntimeMissing(error: unknown, { platform, arch }: Pick<NodeJS.Process, 'platform' | 'arch'> = process): Error | undefined {
  const { code } = error as { code?: number | string }
  if (platform !== 'win32' || (code !== LIBRARY_MISSING && code !== 'ERR_DLOPEN_FAILED'))
    return undefined
  const name = arch === 'arm64' ? 'vc_redist.arm64.exe' : 'vc_redist.x64.exe'
  return new Error(`Windows lacks the Visual C++ runtime. Install it from https://aka.ms/vs/17/release/${name} and try again.`, { cause: error })
}
