/*
 * Looks up an identity provider's sign-in address in its OpenID discovery document and remembers
 * it for five minutes. Only an address that passed the check is remembered, so a failed lookup is
 * tried again on the next call.
 */
import { z } from 'zod'
import { outsideFetch } from '#main/shell/outsideFetch.ts'

const DESCRIPTION_LIFE_MS = 5 * 60_000
const TIME_LIMIT_MS = 30_000

/** A document of the web names the address that the browser will open. */
const providerDescription = z.object({ authorization_endpoint: z.url({ protocol: /^https?$/ }) })

/** Knows where identity providers let people sign in. */
export function createIdentityProviders() {
  const known = new Map<string, { loginPage: string, expiresAt: number }>()

  return {
    async findLoginPage(issuerUrl: string): Promise<string> {
      // Issuers that differ just in trailing slashes or outer spaces share one entry, and the path
      // below is joined with a single slash.
      const issuer = issuerUrl.trim().replace(/\/+$/, '')
      const found = known.get(issuer)
      if (found && found.expiresAt > Date.now())
        return found.loginPage
      // Counted from before the request, so a slow answer does not lengthen the entry's life.
      const expiresAt = Date.now() + DESCRIPTION_LIFE_MS
      const response = await outsideFetch(`${issuer}/.well-known/openid-configuration`, { signal: AbortSignal.timeout(TIME_LIMIT_MS) })
      if (!response.ok)
        throw new Error(`Failed to fetch discovery doc: ${response.statusText || response.status}`)
      const { data } = providerDescription.safeParse(await response.json().catch(() => undefined))
      if (!data)
        throw new Error('The identity provider does not say where one signs in.')
      const loginPage = data.authorization_endpoint
      known.set(issuer, { loginPage, expiresAt })
      return loginPage
    },
  }
}
