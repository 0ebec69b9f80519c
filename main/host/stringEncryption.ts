import type { StringEncryption } from './host.ts'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'

const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16
const SERVICE = 'zidezarezi'

/** The first byte of an encrypted text names the key's store, since a keyring may be there one day and not the next. */
const STORES = ['', 'keyring', 'key file'] as const
type Store = 1 | 2

interface StringEncryptionOptions {
  userDataPath: string
  log: { warn: (...args: unknown[]) => void }
  /** Undefined when the system has no keyring. */
  readKeyringKey?: (account: string) => Buffer | undefined
}

export function createStringEncryption({ userDataPath, log, readKeyringKey = keyFromKeyring }: StringEncryptionOptions): StringEncryption {
  const keys: { [S in Store]?: Buffer } = {}
  let preferred: Store | undefined

  function keyOf(store: Store): Buffer {
    const key = keys[store] ??= store === 1 ? readKeyringKey(userDataPath) : keyFromFile(join(userDataPath, 'encryption.key'))
    if (!key)
      throw new Error('This text was encrypted with a key in the system keyring, which cannot be read now.')
    return key
  }

  function choose(): Store {
    if (preferred)
      return preferred
    try {
      keyOf(1)
      return preferred = 1
    }
    catch (error) {
      log.warn('No system keyring: the encryption key is kept in a file that only this user can read.', error)
      return preferred = 2
    }
  }

  return {
    encrypt(text) {
      const store = choose()
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', keyOf(store), nonce)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([Buffer.of(store), nonce, cipher.getAuthTag(), body])
    },
    decrypt(bytes) {
      const [store] = bytes
      if ((store !== 1 && store !== 2) || bytes.length < 1 + NONCE_BYTES + TAG_BYTES)
        throw new Error('These bytes are not an encrypted text.')
      const bodyStart = 1 + NONCE_BYTES + TAG_BYTES
      const decipher = createDecipheriv('aes-256-gcm', keyOf(store), bytes.subarray(1, 1 + NONCE_BYTES), { authTagLength: TAG_BYTES })
      decipher.setAuthTag(bytes.subarray(1 + NONCE_BYTES, bodyStart))
      return Buffer.concat([decipher.update(bytes.subarray(bodyStart)), decipher.final()]).toString('utf8')
    },
    get backend() {
      return STORES[choose()]
    },
  }
}

function keyFromKeyring(account: string): Buffer | undefined {
  const { Entry } = createRequire(import.meta.url)('@napi-rs/keyring') as typeof import('@napi-rs/keyring')
  // Linux's other store, the kernel's, forgets everything at the next boot.
  const entry = new Entry(SERVICE, account, { linux: { store: 'secret-service' } })
  const stored = entry.getPassword()
  if (stored)
    return Buffer.from(stored, 'base64')
  const key = randomBytes(KEY_BYTES)
  entry.setPassword(key.toString('base64'))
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
