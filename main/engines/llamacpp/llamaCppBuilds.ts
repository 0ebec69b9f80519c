import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { LlamaCppVariant } from '#shared/engines/llamaCpp.ts'
import type { EngineRelease, ReleaseAsset } from '../install/engineReleases.ts'
import { engineReleases, readAssetText, RELEASES_PER_PAGE } from '../install/engineReleases.ts'

/** `platform` and `arch` as Node names them. */
export interface Machine { platform: string, arch: string }

const MOST_PAGES = 10

const VARIANTS: Record<string, LlamaCppVariant[]> = {
  'win32 arm64': ['cpu', 'cuda-13.4', 'opencl'],
  'win32': ['cpu', 'cuda-12.4', 'cuda-13.3', 'vulkan', 'rocm', 'sycl'],
  'darwin': ['cpu'],
  'linux': ['cpu', 'vulkan'],
}

export function availableVariants({ platform, arch }: Machine): LlamaCppVariant[] {
  const variants = VARIANTS[`${platform} ${arch}`] ?? VARIANTS[platform]
  if (!variants)
    throw new Error(`Unsupported platform: ${platform}`)
  return variants
}

/** The first wish that this machine can fulfil. A build that no longer exists has a successor. */
export function chooseVariant(wishes: (string | undefined)[], machine: Machine, log: Pick<DesktopLogger, 'warn'>): LlamaCppVariant {
  const available = availableVariants(machine)
  const wish = wishes.find(wish => wish !== undefined)
  const variant = available.find(variant => variant === (wish === 'cuda-13.1' ? 'cuda-13.3' : wish))
  if (wish !== undefined && !variant)
    log.warn(`This machine has no LLaMA.cpp build for ${wish}`)
  return variant ?? 'cpu'
}

/** An archive's name. Versions of libraries in it change from build to build, so the variants' ids only name the first number. */
function archivePattern(variant: LlamaCppVariant, { platform, arch }: Machine): RegExp {
  const processor = arch === 'arm64' ? 'arm64' : 'x64'
  if (platform === 'darwin')
    return new RegExp(`^llama-b\\d+-bin-macos-${processor}\\.tar\\.gz$`)
  if (platform === 'linux')
    return variant === 'vulkan' ? /^llama-b\d+-bin-ubuntu-vulkan-x64\.tar\.gz$/ : /^llama-b\d+-bin-ubuntu-x64\.tar\.gz$/
  const [library, version] = variant.split(/-|\./)
  const kind = { rocm: 'rocm-[\\d.]+', opencl: 'opencl-adreno', cuda: `cuda-${version}\\.\\d+` }[library!] ?? library
  return new RegExp(`^llama-b\\d+-bin-win-${kind}-${processor}\\.zip$`)
}

/** The archives of a build that the variant needs; nothing when one is missing. */
export function archivesOfBuild({ assets }: EngineRelease, variant: LlamaCppVariant, machine: Machine): ReleaseAsset[] | undefined {
  const main = assets.find(({ name }) => archivePattern(variant, machine).test(name))
  const cuda = main && /-win-(cuda-.+)$/.exec(main.name)?.[1]
  if (!main || !cuda)
    return main && [main]
  const runtime = assets.find(({ name }) => name === `cudart-llama-bin-win-${cuda}`)
  return runtime && [main, runtime]
}

/** The newest stable release whose build has all that the variant needs. A release only points to its build. */
export async function findBuild(variant: LlamaCppVariant, machine: Machine, log: Pick<DesktopLogger, 'info' | 'warn'>): Promise<ReleaseAsset[]> {
  const releases = engineReleases('ggml-org/llama.cpp')

  async function archivesOf({ tag_name: tag, assets }: EngineRelease): Promise<ReleaseAsset[] | undefined> {
    const skip = (reason: string) => {
      log.warn(`Skipping the LLaMA.cpp release ${tag}: ${reason}`)
      return undefined
    }
    const pointer = assets.find(({ name }) => name === 'nightly-tag.txt')
    if (!pointer)
      return skip('it names no build')
    const buildTag = await readAssetText(pointer)
    if (!/^b\d+$/.test(buildTag ?? ''))
      return skip(`it names no valid build (${buildTag})`)
    const build = await releases.withTag(buildTag!)
    const archives = build && archivesOfBuild(build, variant, machine)
    if (!archives)
      return skip(`its build ${buildTag} has nothing for ${variant}`)
    log.info(`Latest compatible stable LLaMA.cpp release: ${tag} (${buildTag})`)
    return archives
  }
  const isStable = ({ draft, prerelease, tag_name: tag }: EngineRelease) => !draft && !prerelease && /^v\d+\.\d+\.\d+$/.test(tag)

  // Builds come several times a day, so the stable one may stand on a late page.
  const latest = await releases.latest()
  const archives = latest && isStable(latest) && await archivesOf(latest)
  if (archives)
    return archives
  for (let page = 1; page <= MOST_PAGES; page++) {
    const listed = await releases.page(page)
    for (const release of listed.filter(release => isStable(release) && release.tag_name !== latest?.tag_name)) {
      const archives = await archivesOf(release)
      if (archives)
        return archives
    }
    if (listed.length < RELEASES_PER_PAGE)
      break
  }
  throw new Error(`No compatible LLaMA.cpp build release found for variant '${variant}'`)
}

/** From what the server prints when it is asked for its version. */
export function parseLlamaCppVersion(output: string): string | undefined {
  const build = /\bbuild\s+(\d+)/i.exec(output)?.[1] ?? /version:\s*(\d+)(?![.\d])/.exec(output)?.[1]
  return build ? `b${build}` : /\d+\.\d+\.\d+/.exec(output)?.[0]
}
