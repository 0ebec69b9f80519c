import { randomBytes } from 'node:crypto'
import { mkdtemp, readdir, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createStringEncryption } from './stringEncryption.ts'

let userDataPath: string
beforeEach(async () => {
  userDataPath = await mkdtemp(join(tmpdir(), 'host-key-'))
})
afterEach(() => rm(userDataPath, { recursive: true }))

const log = { warn() {} }
const keyring = (key?: Buffer) => ({ userDataPath, log, readKeyringKey: () => key })

it('keeps a key of this installation, readable by its user alone, where there is no keyring', async () => {
  const encrypted = createStringEncryption(keyring()).encrypt('sécret')
  const next = createStringEncryption(keyring())
  expect(next.decrypt(encrypted)).toBe('sécret')
  expect(next.backend).toBe('key file')
  expect(await readdir(userDataPath)).toEqual(['encryption.key'])
  expect((await stat(join(userDataPath, 'encryption.key'))).mode & 0o777).toBe(0o600)
})

it('reads texts of either store, and says when the keyring that holds the key is away', () => {
  const key = randomBytes(32)
  const fromFile = createStringEncryption(keyring()).encrypt('file')
  const fromKeyring = createStringEncryption(keyring(key)).encrypt('keyring')
  const both = createStringEncryption(keyring(key))
  expect([both.backend, both.decrypt(fromFile), both.decrypt(fromKeyring)]).toEqual(['keyring', 'file', 'keyring'])
  expect(() => createStringEncryption(keyring()).decrypt(fromKeyring)).toThrow('keyring')
})

it('refuses changed and foreign bytes', () => {
  const encryption = createStringEncryption(keyring())
  const encrypted = Buffer.from(encryption.encrypt('text'))
  encrypted[encrypted.length - 1]! ^= 1
  expect(() => encryption.decrypt(encrypted)).toThrow()
  expect(() => encryption.decrypt(Buffer.from('v10 something else'))).toThrow('not an encrypted text')
})
