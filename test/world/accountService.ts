import type { StandIn } from './standIn.ts'
import { createHash, randomBytes } from 'node:crypto'
import { sendJson, startStandIn } from './standIn.ts'

/** Who has an account. */
export const MEMBER = 'mira@northwind.test'

/** The maker's account service below /api, and below /oidc an identity provider whose users agree at once. */
export function startAccountService({ port }: { port?: number } = {}): Promise<StandIn> {
  const logins = new Map<string, URLSearchParams>()

  return startStandIn(({ method, path, headers, body }, response) => {
    const { pathname, searchParams } = new URL(path, `http://${headers.host}`)
    if (pathname === '/oidc/.well-known/openid-configuration')
      return sendJson(response, { issuer: `http://${headers.host}/oidc`, authorization_endpoint: `http://${headers.host}/oidc/authorize?tenant=1` })
    if (pathname === '/elsewhere/.well-known/openid-configuration')
      return sendJson(response, { authorization_endpoint: 'file:///etc/passwd' })
    if (pathname === '/oidc/authorize') {
      const code = randomBytes(8).toString('hex')
      logins.set(code, searchParams)
      return response.writeHead(302, { location: `${searchParams.get('redirect_uri')}?${new URLSearchParams({ code, state: searchParams.get('state')! })}` }).end()
    }
    if (method === 'POST' && pathname === '/api/auth/sso') {
      const login = logins.get(body.code)
      logins.delete(body.code)
      const isProven = login?.get('code_challenge') === createHash('sha256').update(body.codeVerifier).digest('base64url')
        && login.get('nonce') === body.nonce && login.get('redirect_uri') === body.redirectUri
      if (!isProven)
        return sendJson(response, { statusMessage: 'The code is not valid.' }, 400)
      if (body.email !== MEMBER)
        return sendJson(response, { statusMessage: 'Northwind has no member with this e-mail.' }, 403)
      return sendJson(response, { accessToken: randomBytes(16).toString('hex'), role: 'member' })
    }
    sendJson(response, { statusMessage: `Unknown path ${path}` }, 404)
  }, port)
}
