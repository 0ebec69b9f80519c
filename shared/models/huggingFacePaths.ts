/**
 * Splits cache paths and written references into owner, repository and, if one is named, a file.
 * References are tried as cache paths first, since such a path would otherwise be read by its
 * first two folders. A path without both an owner and a repository gives null.
 */
export interface HuggingFaceModelRef {
  owner: string
  repo: string
  /** "owner/repository". */
  repoId: string
  filePath?: string
  fileName?: string
}

export type HuggingFaceCachedFile = Required<HuggingFaceModelRef>

const segmentsOf = (path: string) => path.split('/').filter(Boolean)

function fileIn(owner: string, repo: string, segments: string[]): HuggingFaceCachedFile {
  return { owner, repo, repoId: `${owner}/${repo}`, filePath: segments.join('/'), fileName: segments.at(-1)! }
}

/** Reads ".../models--owner--repository/snapshots/revision/file", the layout of the download cache. */
export function parseHuggingFaceCachePath(path: string): HuggingFaceCachedFile | null {
  const segments = segmentsOf(path)
  const repository = segments.findIndex(segment => segment.startsWith('models--'))
  // Looks only behind the repository's folder, so a folder of the same name further up does not
  // count.
  const snapshots = repository < 0 ? -1 : segments.indexOf('snapshots', repository + 1)
  const [, ...file] = snapshots < 0 ? [] : segments.slice(snapshots + 1)
  if (!file.length)
    return null

  // Only the first "--" divides: "models--acme--tiny--v2" gives "acme" and "tiny--v2".
  const [owner, ...rest] = segments[repository]!.slice('models--'.length).split('--')
  const repo = rest.join('--')
  return owner && repo ? fileIn(owner, repo, file) : null
}

/** Reads what users and catalogues write for a model: a web address, "owner/repository", or one of its files. */
export function parseHuggingFaceModelRef(reference: string | null | undefined): HuggingFaceModelRef | null {
  const path = (reference ?? '').trim().replaceAll('\\', '/').replace(/^https?:\/\/(?:(?:www\.)?huggingface\.co|hf\.co)(?=\/|$)/i, '').replace(/[?#].*$/s, '').replace(/^\/+/, '')
  const cached = parseHuggingFaceCachePath(path)
  if (cached)
    return cached

  const [owner, repo, ...rest] = segmentsOf(path)
  if (!owner || !repo)
    return null
  // "acme/tiny/resolve/main/a/b.gguf" leaves "a/b.gguf"; the revision is dropped.
  if (rest[0] === 'resolve' && rest.length > 2)
    return fileIn(owner, repo, rest.slice(2))
  // Without a dot in the last segment, as in "acme/tiny/tree/main", only the repository is kept.
  if (rest.at(-1)?.includes('.'))
    return fileIn(owner, repo, rest)
  return { owner, repo, repoId: `${owner}/${repo}` }
}
