/*
 * Keeps a small JSON file beside an adapter's binary, with the version the adapter told and the
 * SHA-256 digest of the binary that told it. Reading compares that digest with the binary's
 * present one, so a replaced binary has no known version. Writing starts from the former file, so
 * that the adapter's origin outlives later starts.
 */
import type { ThreadLog } from '#main/threads/threadService.ts'
import type { AdapterAgentId } from '#shared/agents/adapters.ts'
import { readFile, writeFile } from 'node:fs/promises'
import { z } from 'zod'
import { sha256OfFile } from '#main/shell/system/fileDigest.ts'
import { renamePatiently } from '#main/shell/system/files.ts'

/** What stands beside a kept adapter. Older versions of the program wrote it with each download. */
const manifestSchema = z.object({
  schemaVersion: z.literal(1),
  agentId: z.string(),
  source: z.enum(['github-release', 'acp-handshake']),
  version: z.string().optional(),
  releaseTag: z.string().optional(),
  assetName: z.string().optional(),
  binarySha256: z.string(),
  installedAt: z.string(),
})

const placeOf = (binary: string) => `${binary}.adapter.json`

async function readManifest(agentId: AdapterAgentId, binary: string): Promise<z.infer<typeof manifestSchema> | undefined> {
  // A missing file or broken JSON becomes undefined, which the schema refuses without throwing:
  // both count as no manifest.
  const { data } = manifestSchema.safeParse(await readFile(placeOf(binary), 'utf8').then(JSON.parse).catch(() => undefined))
  return data?.agentId === agentId ? data : undefined
}

/** The version that a kept adapter told when it last ran. Nothing when another one lies there now. */
export async function readToldVersion(agentId: AdapterAgentId, binary: string, log: ThreadLog): Promise<string | undefined> {
  const manifest = await readManifest(agentId, binary)
  return manifest && manifest.binarySha256 === await sha256OfFile(binary, { log }) ? manifest.version : undefined
}

/** Where an adapter comes from. */
export type AdapterOrigin = Pick<z.infer<typeof manifestSchema>, 'source' | 'releaseTag' | 'assetName'>

export async function writeToldVersion(agentId: AdapterAgentId, binary: string, version: string, log: ThreadLog, origin?: AdapterOrigin): Promise<void> {
  const [former, binarySha256] = [await readManifest(agentId, binary), await sha256OfFile(binary, { log })]
  // The same version from the same binary leaves the file untouched.
  if (former?.version === version && former.binarySha256 === binarySha256)
    return
  // `origin` wins over the former manifest, and that over the defaults. As `origin` has no
  // `installedAt`, the first time noted stays, even when the version changes.
  const { source = 'acp-handshake', releaseTag, assetName, installedAt = new Date().toISOString() } = { ...former, ...origin }
  await writeFile(
    `${placeOf(binary)}.new`,
    JSON.stringify({ schemaVersion: 1, agentId, source, version, releaseTag, assetName, binarySha256, installedAt }, null, 2),
  )
  // Renaming replaces the manifest in one step, so a write that breaks off leaves the former one
  // whole.
  await renamePatiently(`${placeOf(binary)}.new`, placeOf(binary))
}
