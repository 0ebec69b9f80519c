/*
 * Tests the encryption of texts with a key from the system keyring or, failing that, from a file
 * in a fresh temporary folder. Most tests replace the keyring reader; the Linux one runs the real
 * reader against a silent session bus. Separate instances on the same folder play the part of
 * separate program starts.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtemp, readdir, rm, stat } from 'node:fs/promises'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { createStringEncryption } from './stringEncryption.ts'

let userDataPath: string
beforeEach(async () => {
  userDataPath = await mkdtemp(join(tmpdir(), 'host-key-'))
})
afterEach(() => rm(userDataPath, { recursive: true }))

const log = { warn() {} }
/**
 * Without a key the reader resolves to nothing, which means there is no keyring.
 */
const keyring = (key?: Buffer) => ({ userDataPath, log, readKeyringKey: async () => key })

it('keeps a key of this installation, readable by its user alone, where there is no keyring', async () => {
  const encrypted = await createStringEncryption(keyring()).encrypt('sécret')
  // A new instance has no key in memory, so this proves that the key was read back from the file.
  expect(await createStringEncryption(keyring()).decrypt(encrypted)).toBe('sécret')
  // The exact list also shows that the temporary file used to write the key is gone.
  expect(await readdir(userDataPath)).toEqual(['encryption.key'])
  expect((await stat(join(userDataPath, 'encryption.key'))).mode & 0o777).toBe(0o600)
})

it('reads texts of either store, and says when the keyring that holds the key is away', async () => {
  const key = randomBytes(32)
  const fromFile = await createStringEncryption(keyring()).encrypt('file')
  const fromKeyring = await createStringEncryption(keyring(key)).encrypt('keyring')
  const both = createStringEncryption(keyring(key))
  expect(await Promise.all([both.decrypt(fromFile), both.decrypt(fromKeyring)])).toEqual(['file', 'keyring'])
  // Decrypting never falls back to the other store, since the first byte names the one whose key
  // is needed.
  await expect(createStringEncryption(keyring()).decrypt(fromKeyring)).rejects.toThrow('keyring')
})

it('asks a keyring that stayed locked again the next time', async () => {
  const key = randomBytes(32)
  // Only an error named TimeoutError keeps the keyring in use, so the second encryption asks again
  // and gets the key.
  const readKeyringKey = vi.fn<() => Promise<Buffer>>().mockRejectedValueOnce(new DOMException('', 'TimeoutError')).mockResolvedValue(key)
  const encryption = createStringEncryption({ userDataPath, log, readKeyringKey })
  const texts = [await encryption.encrypt('locked'), await encryption.encrypt('open')]
  // The first byte is 2 for the key file and 1 for the keyring.
  expect(texts.map(([store]) => store)).toEqual([2, 1])
  expect(await Promise.all(texts.map(encryption.decrypt))).toEqual(['locked', 'open'])
})

it.runIf(process.platform === 'linux')('waits for a session bus that never answers, and for nothing else, until it is stopped', async () => {
  const bus = createServer().listen(join(userDataPath, 'bus'))
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', `unix:path=${join(userDataPath, 'bus')}`)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    bus.close()
  })
  // Listening starts before the encryption does, so the connection can't be missed.
  const asked = once(bus, 'connection')
  const encryption = createStringEncryption({ userDataPath, log })
  const encrypted = encryption.encrypt('text')
  // The connection arrives only if the encryption does not block this process.
  const [connection] = await asked
  // The incoming data must be drained, or the socket would not report its close. That close shows
  // that the child process has ended.
  const hasLeft = once(connection.resume(), 'close')
  encryption.stop()
  expect(await encryption.decrypt(await encrypted)).toBe('text')
  await hasLeft
})

it('refuses changed and foreign bytes', async () => {
  const encryption = createStringEncryption(keyring())
  const encrypted = Buffer.from(await encryption.encrypt('text'))
  // Flipping one bit of the body makes the GCM authentication fail.
  encrypted[encrypted.length - 1]! ^= 1
  await expect(encryption.decrypt(encrypted)).rejects.toThrow()
  await expect(encryption.decrypt(Buffer.from('v10 something else'))).rejects.toThrow('not an encrypted text')
})
