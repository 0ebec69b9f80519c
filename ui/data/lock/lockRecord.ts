import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { EncryptedEnvelope } from '../schema/modelInfo.ts'
import { eq } from 'drizzle-orm'
import { z } from 'zod'
import { WorkspaceDatabaseClient } from '../database/workspaceDatabaseClient.ts'
import { getMasterWorkspaceDb, MASTER_DB_PATH } from '../database/workspaceDb.ts'
import { schemaSettings } from '../schema/schema.ts'
import { PASSPHRASE_META_KEY } from '../settings/settingKeys.ts'
import { fullWorkspaceDbPath } from '../workspaces/workspacePaths.ts'
import { decryptSecretValue, encryptSecretValue, isEncryptedEnvelope } from './secretValues.ts'

/** How a key is made from a workspace's passphrase. A lock record keeps the iterations it was made with. */
export const DEFAULT_PBKDF2_ITERATIONS = 600_000
const SALT_BYTES = 16
/** Lies encrypted in the lock record: a passphrase that decrypts it is the right one. */
const VERIFIER_PLAINTEXT = 'vorn-workspace-lock'

const passphraseMeta = z.object({
  v: z.literal(1),
  kdf: z.object({ name: z.literal('PBKDF2'), hash: z.literal('SHA-256'), iterations: z.number().int().positive() }),
  salt: z.base64(),
  verifier: z.custom<EncryptedEnvelope>(isEncryptedEnvelope),
})

/** What a workspace keeps of its passphrase: enough to test one, not to find it. */
export type PassphraseMeta = z.infer<typeof passphraseMeta>

export function parseLockRecord(text: string): PassphraseMeta {
  return passphraseMeta.parse(JSON.parse(text))
}

/** Fails when the record cannot be read: taken for missing, it would be replaced, and the secrets would be lost. */
export async function readLockRecord(database: WorkspaceDatabase): Promise<string | null> {
  const row = await database.query.schemaSettings.findFirst({ where: eq(schemaSettings.key, PASSPHRASE_META_KEY) })
  return row?.value || null
}

/** Also for a workspace that is not open. */
export async function isWorkspaceProtected(slug: string): Promise<boolean> {
  const dbPath = fullWorkspaceDbPath(slug)
  if (dbPath === MASTER_DB_PATH)
    return await readLockRecord(getMasterWorkspaceDb()) !== null
  const client = new WorkspaceDatabaseClient(dbPath)
  try {
    return await readLockRecord(client.getDatabase()) !== null
  }
  finally {
    await client.dispose()
  }
}

async function deriveWorkspaceKey(passphrase: string, salt: Uint8Array<ArrayBuffer>, iterations: number): Promise<CryptoKey> {
  const material = await crypto.subtle.importKey('raw', new TextEncoder().encode(passphrase), 'PBKDF2', false, ['deriveKey'])
  return crypto.subtle.deriveKey({ name: 'PBKDF2', hash: 'SHA-256', salt, iterations }, material, { name: 'AES-GCM', length: 256 }, false, [
    'encrypt',
    'decrypt',
  ])
}

const createPassphraseVerifier = (key: CryptoKey): Promise<EncryptedEnvelope> => encryptSecretValue(VERIFIER_PLAINTEXT, key)

function checkPassphraseVerifier(key: CryptoKey, verifier: EncryptedEnvelope): Promise<boolean> {
  return decryptSecretValue(verifier, key).then(text => text === VERIFIER_PLAINTEXT, () => false)
}

/** The key that a passphrase opens a record with; nothing when it is the wrong one. */
export async function openLockRecord({ salt, kdf, verifier }: PassphraseMeta, passphrase: string): Promise<CryptoKey | undefined> {
  // Keyboards, input methods and copied texts write "é" as one sign or as two.
  for (const text of new Set([passphrase, passphrase.normalize('NFC'), passphrase.normalize('NFD')])) {
    const key = await deriveWorkspaceKey(text, Uint8Array.fromBase64(salt), kdf.iterations)
    if (await checkPassphraseVerifier(key, verifier))
      return key
  }
  return undefined
}

export async function createLockRecord(passphrase: string, iterations: number): Promise<{ key: CryptoKey, meta: PassphraseMeta }> {
  const salt = crypto.getRandomValues(new Uint8Array(SALT_BYTES))
  const key = await deriveWorkspaceKey(passphrase, salt, iterations)
  const kdf = { name: 'PBKDF2', hash: 'SHA-256', iterations } as const
  return { key, meta: { v: 1, kdf, salt: salt.toBase64(), verifier: await createPassphraseVerifier(key) } }
}
