import type { StringEncryption } from './host.ts'
import { execFile } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'

const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** How long the user has to enter the keyring's password. */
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
  const stopping = new AbortController()

  const keyOfFile = () => fileKey ??= keyFromFile(join(userDataPath, 'encryption.key'))

  function keyOfKeyring(): Promise<Buffer> {
    return keyringKey ??= ask().catch((error) => {
      keyringKey = undefined
      throw error
    })
  }

  async function ask(): Promise<Buffer> {
    const key = await readKeyringKey(userDataPath, AbortSignal.any([stopping.signal, AbortSignal.timeout(UNLOCK_LIMIT_MS)]))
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
        // A keyring that is only locked may be open the next time.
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
    stop: () => stopping.abort(),
  }
}

/** A locked keyring asks the user for its password. Only callers that need the key wait for that. */
async function keyFromKeyring(account: string, signal: AbortSignal): Promise<Buffer> {
  try {
    const { stdout } = await promisify(execFile)(process.execPath, [join(import.meta.dirname, 'keyringKey.ts'), account], {
      signal,
      killSignal: 'SIGKILL',
      windowsHide: true,
    })
    return Buffer.from(stdout, 'base64')
  }
  catch (error) {
    signal.throwIfAborted()
    throw new Error((error as { stderr?: string }).stderr || (error as Error).message)
  }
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
