/*
 * Keeps a record of encrypted strings in one JSON file, with a copy in memory. Reads take the
 * record from `load`, which goes to the file only while `cached` is unset. Changes go through
 * `mutate`, which hands each the current record and saves what it returns. A change must build a
 * new record, because the one it gets is the shared copy.
 */
import type { StringEncryption } from '#main/host/host.ts'
import type { DesktopLogger } from './log/desktopLogger.ts'
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { createOrder } from '#shared/createOrder.ts'
import { shareRun } from '#shared/shareRun.ts'
import { renamePatiently } from './system/files.ts'

type SecretsRecord = Record<string, string>

interface SecureStoreOptions {
  secretsFile: string
  encryption: Pick<StringEncryption, 'encrypt' | 'decrypt'>
  log: Pick<DesktopLogger, 'error'>
}

export type SecureStore = ReturnType<typeof createSecureStore>

/** Small secrets in one file, each encrypted by itself and written with one character for each byte. */
export function createSecureStore({ secretsFile, encryption, log }: SecureStoreOptions) {
  let cached: SecretsRecord | undefined
  let writeCount = 0
  const inOrder = createOrder()

  async function read(): Promise<SecretsRecord> {
    try {
      const parsed: unknown = JSON.parse(await readFile(secretsFile, 'utf8'))
      if (typeof parsed !== 'object' || parsed === null || Array.isArray(parsed) || !Object.values(parsed).every(value => typeof value === 'string'))
        throw new Error('Secrets file did not contain a string key-value object.')
      return parsed as SecretsRecord
    }
    catch (error) {
      // No file yet means no secrets. Every other failure, broken JSON included, is thrown on,
      // since an empty record here would let the next change overwrite secrets that are still in
      // the file.
      if ((error as NodeJS.ErrnoException).code === 'ENOENT')
        return {}
      log.error('Failed to load secrets file', error)
      throw error
    }
  }

  const readOnce = shareRun(read)
  /** A file that cannot be read stays as it is: nothing is written until it loads. */
  async function load(): Promise<SecretsRecord> {
    // A failed read leaves `cached` unset, so a later call tries the file again.
    return cached ??= await readOnce()
  }

  async function save(record: SecretsRecord): Promise<void> {
    // Lies in the same folder as the target, so the rename stays within one file system. The
    // counter keeps two writes within one millisecond apart.
    const temporaryFile = `${secretsFile}.${process.pid}.${Date.now()}.${writeCount++}.tmp`
    try {
      await mkdir(dirname(secretsFile), { recursive: true })
      // Flushed before the rename, so that the target's name does not come to stand for content
      // that has not reached the disk.
      await writeFile(temporaryFile, JSON.stringify(record, null, 2), { flag: 'wx', mode: 0o600, flush: true })
      await renamePatiently(temporaryFile, secretsFile)
    }
    catch (error) {
      await rm(temporaryFile, { force: true }).catch(() => {})
      log.error('Failed to save secrets file', error)
      throw error
    }
    // Set only after the rename, so a failed write leaves memory as it was.
    cached = record
  }

  /** One change after another, each on what the one before has saved. */
  function mutate(change: (record: SecretsRecord) => SecretsRecord | undefined | Promise<SecretsRecord>): Promise<void> {
    return inOrder(async () => {
      const changed = await change(await load())
      if (changed)
        await save(changed)
    })
  }

  return {
    async get(key: string): Promise<string | undefined> {
      const stored = (await load())[key]
      if (!stored)
        return undefined
      try {
        // Latin-1 maps each byte to one character and back, so 0xE9 is stored as "é" and returns
        // as 0xE9. UTF-8 would spoil bytes that form no valid text.
        return await encryption.decrypt(Buffer.from(stored, 'latin1'))
      }
      catch (error) {
        log.error('Failed to decrypt secure value', error)
        throw error
      }
    },
    set: (key: string, value: string) => mutate(async record => ({ ...record, [key]: Buffer.from(await encryption.encrypt(value)).toString('latin1') })),
    // Returning undefined for a missing key spares a write.
    del: (key: string) => mutate(({ [key]: removed, ...rest }) => removed === undefined ? undefined : rest),
    /** The keys that begin like this. */
    keysBelow: async (start: string) => Object.keys(await load()).filter(key => key.startsWith(start)),
    /** All whose keys begin like this. */
    delBelow: (start: string) => mutate((record) => {
      const others = Object.entries(record).filter(([key]) => !key.startsWith(start))
      return others.length < Object.keys(record).length ? Object.fromEntries(others) : undefined
    }),
  }
}
