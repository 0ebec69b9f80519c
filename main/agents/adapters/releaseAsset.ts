/** What GitHub tells of a release. */
export interface AdapterRelease {
  tag_name: string
  assets: {
    name: string
    browser_download_url: string
    /** "sha256:" and hexadecimal text. */
    digest?: string | null
  }[]
}

interface Machine { platform: string, arch: string }

/** The ways in which projects name what they have built for a machine, the best first. */
function namesOf({ platform, arch }: Machine): string[] {
  const isArm = arch === 'arm64'
  const [processor, shortName] = isArm ? ['aarch64', 'arm64'] : ['x86_64', 'x64']
  switch (platform) {
    case 'linux':
      // "musl" builds contain their system library, so they run on every Linux.
      return [`${processor}-unknown-linux-musl`, `${processor}-unknown-linux-gnu`, `linux-${shortName}`]
    case 'darwin':
      return [`${processor}-apple-darwin`, `darwin-${shortName}`]
    case 'win32':
      // Windows runs programs for the older processors, too.
      return [...isArm ? ['aarch64-pc-windows-msvc'] : [], 'x86_64-pc-windows-msvc', 'windows-x64']
    default:
      return [`${platform}-${arch}`]
  }
}

/** What a release has for this machine. Without a checksum nobody could tell whether it is genuine. */
export function findReleaseAsset({ tag_name: tag, assets }: AdapterRelease, machine: Machine = process): { name: string, address: string, sha256: string } {
  const asset = namesOf(machine).map(name => assets.find(asset => asset.name.includes(name) && !asset.name.endsWith('.sha256'))).find(Boolean)
  if (!asset)
    throw new Error(`Release ${tag} has nothing for this machine`)
  const [, sha256] = /^sha256:([0-9a-f]{64})$/i.exec(asset.digest ?? '') ?? []
  if (!sha256)
    throw new Error(`Release ${tag} names no checksum for ${asset.name}`)
  // The download is stored under this name.
  if (/[/\\]/.test(asset.name))
    throw new Error(`Release ${tag} has an odd file name: ${asset.name}`)
  return { name: asset.name, address: asset.browser_download_url, sha256 }
}
