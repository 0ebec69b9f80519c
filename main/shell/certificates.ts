import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { getCACertificates } from 'node:tls'
import { renamePatiently } from './system/files.ts'

/**
 * Companies sign what their proxies let through, and keep their certificate in the system's store. Older versions of
 * Node, Python and others look only into a list of their own: they get all that this process trusts.
 */
export async function shareCertificates(folder: string, env: NodeJS.ProcessEnv): Promise<void> {
  const path = join(folder, 'certificates.pem')
  // Programs of an earlier run may be reading the file: it is replaced in one step.
  await writeFile(`${path}.new`, `${[...new Set(getCACertificates('default'))].join('\n')}\n`)
  await renamePatiently(`${path}.new`, path)
  env.NODE_EXTRA_CA_CERTS ??= path
  env.SSL_CERT_FILE ??= path
  env.REQUESTS_CA_BUNDLE ??= env.CURL_CA_BUNDLE ?? path
}
