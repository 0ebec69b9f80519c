/*
 * Describes as zod schemas what the Halyx server answers and posts, so that a malformed message
 * can be turned away before its values are used. Tokens and request ids must match a fixed
 * pattern, and a grant may only name a base address that normalizeHalyxBaseUrl accepts.
 */
import { z } from 'zod'
import { normalizeHalyxBaseUrl } from './halyxBaseUrl.ts'

const text = z.string().regex(/\S/)
const requestId = z.string().regex(/^pair_[\w-]{16,128}$/)

export const accessToken = z.string().regex(/^vorn_hlx_[\w-]{43}$/)

export const versionInfo = z.object({
  object: text,
  name: text,
  version: text,
  commit: text,
  buildDate: text,
  goVersion: text,
  platform: text,
})

/**
 * The expiry is compared with this machine's clock while parsing. A time that Date.parse cannot
 * read gives NaN, which is never greater, so it fails too.
 */
export const pairingRequest = z.object({
  object: z.literal('vorn.halyx.pairing_request'),
  id: requestId,
  code: z.string().regex(/^\d{3}-\d{3}$/),
  expiresAt: z.string().refine(time => Date.parse(time) > Date.now()),
})

function isBaseUrl(address: string): boolean {
  try {
    // A blank address is refused here, since normalizeHalyxBaseUrl would put the usual one in its
    // place.
    return Boolean(address.trim() && normalizeHalyxBaseUrl(address))
  }
  catch {
    return false
  }
}

/** What proves that the server calls back. */
export const pairingCaller = z.object({ requestId: z.string(), state: z.string() })

/** What the server posts once the user has agreed. */
export const pairingGrant = z.looseObject({
  object: z.literal('vorn.halyx.pairing_grant'),
  requestId,
  state: text,
  runtimeBaseUrl: z.string().refine(isBaseUrl),
  token: accessToken,
  tokenType: z.literal('Bearer'),
  scope: z.literal('local'),
})

export const pairingDenial = z.looseObject({ object: z.literal('vorn.halyx.pairing_decision'), approved: z.literal(false) })

export const errorAnswer = z.object({ error: z.object({ code: text, message: text }) })
