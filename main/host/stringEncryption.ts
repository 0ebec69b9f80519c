import type { StringEncryption } from './host.ts'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'

const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16
const SERVICE = 'zidezarezi'

/** So long the user has for the password of the keyring. */
const UNLOCK_LIMIT_MS = 2 * 60_000

/** The first byte of an encrypted text names the key's store, since a keyring may be there one day and not the next. */
const KEYRING = 1
const KEY_FILE = 2

interface StringEncryptionOptions {
  userDataPath: string
  log: { warn: (...args: unknown[]) => void }
  /** Resolves to nothing when the system has no keyring. */
  readKeyringKey?: (account: string, signal: AbortSignal) => Promise<Buffer | undefined>
}

export function createStringEncryption({ userDataPath, log, readKeyringKey = keyFromKeyring }: StringEncryptionOptions): StringEncryption {
  let keyringKey: Promise<Buffer> | undefined
  let fileKey: Buffer | undefined
  let hasKeyring = true

  const keyOfFile = () => fileKey ??= keyFromFile(join(userDataPath, 'encryption.key'))

  function keyOfKeyring(): Promise<Buffer> {
    return keyringKey ??= ask().catch((error) => {
      keyringKey = undefined
      throw error
    })
  }

  async function ask(): Promise<Buffer> {
    const limit = AbortSignal.timeout(UNLOCK_LIMIT_MS)
    const key = await readKeyringKey(userDataPath, limit)
    if (!key)
      throw new Error('This text was encrypted with a key in the system keyring, which cannot be read now.')
    return key
  }

  async function chooseKey(): Promise<[store: number, key: Buffer]> {
    if (hasKeyring) {
      try {
        return [KEYRING, await keyOfKeyring()]
      }
      catch (error) {
        // One that is only locked may be open the next time.
        hasKeyring = (error as Error).name === 'TimeoutError'
        log.warn('The system keyring cannot be used: the encryption key is kept in a file that only this user can read.', error)
      }
    }
    return [KEY_FILE, keyOfFile()]
  }

  return {
    async encrypt(text) {
      const [store, key] = await chooseKey()
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', key, nonce)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([Buffer.of(store), nonce, cipher.getAuthTag(), body])
    },
    async decrypt(bytes) {
      const [store] = bytes
      if ((store !== KEYRING && store !== KEY_FILE) || bytes.length < 1 + NONCE_BYTES + TAG_BYTES)
        throw new Error('These bytes are not an encrypted text.')
      const bodyStart = 1 + NONCE_BYTES + TAG_BYTES
      const key = store === KEYRING ? await keyOfKeyring() : keyOfFile()
      const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(1, 1 + NONCE_BYTES), { authTagLength: TAG_BYTES })
      decipher.setAuthTag(bytes.subarray(1 + NONCE_BYTES, bodyStart))
      return Buffer.concat([decipher.update(bytes.subarray(bodyStart)), decipher.final()]).toString('utf8')
    },
  }
}

/** A locked keyring asks for its password. Only who needs the key waits for that. */
async function keyFromKeyring(account: string, signal: AbortSignal): Promise<Buffer | undefined> {
  const { AsyncEntry } = createRequire(import.meta.url)('@napi-rs/keyring') as typeof import('@napi-rs/keyring')
  // Linux's other store, the kernel's, forgets everything at the next boot.
  const entry = new AsyncEntry(SERVICE, account, { linux: { store: 'secret-service' } })
  const inTime = <T>(step: Promise<T>) => Promise.race([step, once(signal, 'abort').then(() => { throw signal.reason })])
  const stored = await inTime(entry.getPassword())
  if (stored)
    return Buffer.from(stored, 'base64')
  const key = randomBytes(KEY_BYTES)
  await inTime(entry.setPassword(key.toString('base64')))
  return key
}

function keyFromFile(path: string): Buffer {
  const existing = readKeyFile(path)
  if (existing)
    return existing
  mkdirSync(join(path, '..'), { recursive: true })
  // Written beside and linked into place: nobody reads half a key, and of two starters the first one's key stays.
  const unfinished = `${path}.${process.pid}`
  writeFileSync(unfinished, randomBytes(KEY_BYTES), { mode: 0o600 })
  try {
    linkSync(unfinished, path)
  }
  catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST')
      throw error
  }
  finally {
    rmSync(unfinished, { force: true })
  }
  return readKeyFile(path)!
}

function readKeyFile(path: string): Buffer | undefined {
  try {
    const key = readFileSync(path)
    if (key.length !== KEY_BYTES)
      throw new Error(`The encryption key is damaged: ${path}`)
    return key
  }
  catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT')
      return undefined
    throw error
  }
}
