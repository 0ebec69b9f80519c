/*
 * Fetches a skill's files from its repository into a folder, a limited number at a time. Each file
 * is held whole in memory before it is written, and failed downloads are gathered into one text
 * instead of being thrown.
 */
import type { RepoSkillSource } from '#shared/channels/skills.ts'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import pLimit from 'p-limit'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { buildRawGitHubUrl } from '#shared/skills/repoSkills.ts'

const FILES_AT_ONCE = 12
const FILE_LIMIT_MS = 120_000
const NAMED_FAILURES = 3

async function downloadFile(address: string, path: string): Promise<void> {
  const response = await outsideFetch(address, { signal: AbortSignal.timeout(FILE_LIMIT_MS) })
  if (!response.ok) {
    // A body that is never read can keep its connection busy.
    await response.body?.cancel()
    throw new Error(`HTTP ${response.status} ${response.statusText} (${address})`)
  }
  const content = Buffer.from(await response.arrayBuffer())
  await mkdir(dirname(path), { recursive: true })
  // GitHub does not tell which files can be run; scripts begin like this.
  await writeFile(path, content, { mode: content.subarray(0, 2).toString() === '#!' ? 0o777 : 0o666 })
}

/** Answers what went wrong, but only when no file is on its way any more. */
export async function downloadSkill({ source, files, folder }: { source: RepoSkillSource, files: string[], folder: string }): Promise<string | undefined> {
  const limit = pLimit(FILES_AT_ONCE)
  // `Promise.all` would give up at the first failure while other files were still being written to
  // a folder that the caller then removes.
  const downloads = await Promise.allSettled(
    files.map(file => limit(() => downloadFile(buildRawGitHubUrl({ ...source, path: `${source.repoPath}/${file}` }), join(folder, file)))),
  )
  // Results keep the order of `files`, so the index finds the name.
  const failures = downloads.flatMap((download, index) => download.status === 'rejected' ? [`${files[index]} -> ${(download.reason as Error).message}`] : [])
  // Five failures are counted as five, but only the first three are named.
  return failures.length ? `${failures.length} file(s). ${failures.slice(0, NAMED_FAILURES).join('; ')}` : undefined
}
