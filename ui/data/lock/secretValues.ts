import type { EncryptedEnvelope } from '../schema/modelInfo.ts'
import { z } from 'zod'

/** Fields of a model provider's credentials that are encrypted. Custom headers often carry a token. */
export const ENCRYPTABLE_PROVIDER_CREDENTIAL_FIELDS = ['apiKey', 'token', 'accessKeyId', 'secretAccessKey', 'sessionToken', 'customHeaders'] as const

const ENVELOPE_VERSION = 1
const IV_BYTES = 12

const storedEnvelope = z.looseObject({ __enc: z.literal(true), iv: z.base64(), data: z.base64() })

export function isEncryptedEnvelope(value: unknown): value is EncryptedEnvelope {
  return (value as EncryptedEnvelope | null | undefined)?.__enc === true
}

/** The envelope whose JSON text a stored value is, or nothing. */
export function parseEncryptedEnvelope(text: string): EncryptedEnvelope | undefined {
  if (!text.trimStart().startsWith('{'))
    return undefined
  try {
    const value: unknown = JSON.parse(text)
    return isEncryptedEnvelope(value) ? value : undefined
  }
  catch {
    return undefined
  }
}

/** Encrypts one text under a workspace's key, each time differently. */
export async function encryptSecretValue(text: string, key: CryptoKey): Promise<EncryptedEnvelope> {
  const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES))
  const data = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, new TextEncoder().encode(text))
  return { __enc: true, v: ENVELOPE_VERSION, iv: iv.toBase64(), data: new Uint8Array(data).toBase64() }
}

/** Fails on a wrong key and on a damaged envelope. */
export async function decryptSecretValue(envelope: EncryptedEnvelope, key: CryptoKey): Promise<string> {
  const { iv, data } = storedEnvelope.parse(envelope)
  const text = await crypto.subtle.decrypt({ name: 'AES-GCM', iv: Uint8Array.fromBase64(iv) }, key, Uint8Array.fromBase64(data))
  return new TextDecoder().decode(text)
}
