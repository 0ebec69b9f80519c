import { expect, it } from 'vitest'
import { withoutPrivateKeys, withWholeKeys } from './privateKeys.ts'

it('leaves no part of a private key, wherever a large text is cut', async () => {
  const text = 'a-\n-----BEGIN CERTIFICATE-----\nb\n-----END CERTIFICATE-----\n-----BEGIN PRIVATE KEY-----\nc\n-----END PRIVATE KEY-----\nd -----BEGIN '
  for (let cut = 0; cut <= text.length; cut++) {
    const pieces = await Array.fromAsync(withWholeKeys((async function* () {
      yield text.slice(0, cut)
      yield text.slice(cut)
    })()))
    expect(pieces.map(withoutPrivateKeys).join('')).toBe('a-\n-----BEGIN CERTIFICATE-----\nb\n-----END CERTIFICATE-----\n\nd -----BEGIN ')
  }
})
