/*
 * Serves release lists and downloads of engines from a plain object of projects. Requests below
 * /repos get descriptions, whose download addresses lead back to this same server, and the others
 * get the files. Both projects and faults are read anew at each request, so a test can change them
 * while the server runs.
 */
import type { StandIn } from './standIn.ts'
import { hash } from 'node:crypto'
import { sendJson, startStandIn } from './standIn.ts'

export interface PublishedRelease {
  tag: string
  prerelease?: boolean
  files: Record<string, Uint8Array | string>
}

export interface EngineReleases extends StandIn {
  /** By project, the newest first. They may be changed while it runs. */
  projects: Record<string, PublishedRelease[]>
  /** What is wrong from now on; `cutAt` breaks a download off after so many bytes, and the next one at once. */
  faults: { digests?: 'missing' | 'wrong', limit?: boolean, cutAt?: number }
}

/** What the program needs of the pages on which engines are published. */
export async function startEngineReleases(projects: EngineReleases['projects'], port?: number): Promise<EngineReleases> {
  const faults: EngineReleases['faults'] = {}
  const standIn = await startStandIn(({ path, headers }, response) => {
    const { pathname, searchParams } = new URL(path, 'http://localhost')
    // "/repos/acme/tool/releases/latest" gives place "latest";
    // "/acme/tool/releases/download/v1/a.tgz" has no isApi and gives place "download/v1/a.tgz". A
    // path that does not match leaves them undefined and ends in a 404.
    const [, isApi, owner, name, place] = /^(\/repos)?\/([^/]+)\/([^/]+)\/releases\/?(.*)$/.exec(pathname) ?? []
    const releases = projects[`${owner}/${name}`] ?? []
    const describe = ({ tag, prerelease = false, files }: PublishedRelease) => ({
      tag_name: tag,
      draft: false,
      prerelease,
      assets: Object.entries(files).map(([file, content]) => ({
        name: file,
        browser_download_url: `http://${headers.host}/${owner}/${name}/releases/download/${tag}/${file}`,
        digest: faults.digests === 'missing' ? null : `sha256:${hash('sha256', faults.digests === 'wrong' ? 'other' : content)}`,
      })),
    })

    // The limit stops only the API; downloads go on.
    if (isApi && faults.limit)
      return sendJson(response, { message: 'API rate limit exceeded' }, 403)
    if (isApi && !place) {
      const size = Number(searchParams.get('per_page') ?? 30)
      // Pages count from 1: per_page=2 and page=2 give start 2, hence the third and fourth
      // release. A page past the end is an empty list.
      const start = (Number(searchParams.get('page') ?? 1) - 1) * size
      return sendJson(response, releases.slice(start, start + size).map(describe))
    }
    if (isApi) {
      // The first release that is no prerelease counts as the latest, which relies on the newest
      // standing first.
      const release = place === 'latest' ? releases.find(({ prerelease }) => !prerelease) : releases.find(({ tag }) => place === `tags/${tag}`)
      return release ? sendJson(response, describe(release)) : sendJson(response, { message: 'Not Found' }, 404)
    }

    const [, tag, file] = place?.split('/') ?? []
    const content = releases.find(release => release.tag === tag)?.files[file!]
    // Compared with undefined because an empty file is a valid one.
    if (content === undefined)
      return response.writeHead(404).end()
    const whole = Buffer.from(content as string)
    // "bytes=100-" gives 100. An end of the range is ignored, and without the header the file
    // starts at 0.
    const start = Number(/^bytes=(\d+)-/.exec(String(headers.range))?.[1] ?? 0)
    // A file no longer than cutAt passes whole and leaves the fault in place. With cutAt 1000, a
    // longer file breaks off after 1000 bytes and sets it to 0, the next breaks off before its
    // first byte and clears it, and the third arrives whole.
    const cutAt = faults.cutAt !== undefined && faults.cutAt < whole.length ? faults.cutAt : undefined
    if (cutAt !== undefined)
      faults.cutAt = cutAt > 0 ? 0 : undefined
    // The length names everything that is left even when the download will be cut, which lets the
    // client notice that bytes are missing.
    response.writeHead(start > 0 ? 206 : 200, { 'content-length': whole.length - start })
    if (cutAt === undefined)
      response.end(whole.subarray(start))
    else
      response.write(whole.subarray(start, start + cutAt), () => response.socket?.end(() => response.destroy()))
  }, port)
  // The caller gets the very objects that the handler reads; replacing one of these properties
  // with a new object would have no effect on the server.
  return Object.assign(standIn, { projects, faults })
}
