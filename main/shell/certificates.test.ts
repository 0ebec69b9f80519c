/*
 * Checks against a real file that the shared certificates are written and that the variables point
 * to them, except where the user has set one.
 */
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { rootCertificates } from 'node:tls'
import { expect, it } from 'vitest'
import { shareCertificates } from './certificates.ts'

it('names all certificates to programs for which the user has named none', async () => {
  const path = join(homedir(), 'certificates.pem')
  const env: NodeJS.ProcessEnv = { SSL_CERT_FILE: '/own.pem' }
  await shareCertificates(homedir(), env)
  expect(env).toEqual({ NODE_EXTRA_CA_CERTS: path, REQUESTS_CA_BUNDLE: path, SSL_CERT_FILE: '/own.pem' })
  expect(readFileSync(path, 'utf8')).toContain(rootCertificates[0])

  // A bundle named for curl also serves as the value for `REQUESTS_CA_BUNDLE`, ahead of the
  // program's own file.
  const forPython = { CURL_CA_BUNDLE: '/company.pem' } as NodeJS.ProcessEnv
  await shareCertificates(homedir(), forPython)
  expect(forPython.REQUESTS_CA_BUNDLE).toBe('/company.pem')
})
