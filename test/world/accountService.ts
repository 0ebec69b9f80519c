import type { AccountSession } from '#shared/channels/signIn.ts'
import type { OrganizationAnswer, Person } from './organization.ts'
import type { RecordedRequest, StandIn } from './standIn.ts'
import { createHash, randomBytes } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createArtifactService } from './artifactService.ts'
import { createOrganization } from './organization.ts'
import { sendJson, startStandIn } from './standIn.ts'

export { ADMIN, MEMBER } from './organization.ts'

export interface AccountServiceOptions {
  port?: number
  /** Where the models of the teams are: an OpenAI-compatible address. */
  modelsAddress?: string
}

export interface AccountService extends StandIn {
  /** While this is true, no request below /api is answered. */
  isSilent: boolean
  /** Opens a session as if the user had signed in. */
  openSession: (email: string) => AccountSession
  people: Person[]
}

/** The maker's account service below /api, what the web program does for a sign-in below /app, and below /oidc an identity provider whose users agree at once. */
export async function startAccountService({ port, modelsAddress = 'http://127.0.0.1:9' }: AccountServiceOptions = {}): Promise<AccountService> {
  const logins = new Map<string, URLSearchParams>()
  const sessions = new Map<string, Person>()
  const { people, teams, administrate } = createOrganization()
  const artifacts = createArtifactService()

  const modelsOf = (id: string, name: string) => ({
    id: `${id}-models`,
    providerId: 'openaiCompatible',
    providerName: name,
    credentials: { apiKey: `key-of-${id}` },
    models: [{ id: 'm-ok', label: `${name} Chat`, purpose: { text: true } }],
    extras: { inferenceEndpoint: `${modelsAddress}/v1`, openaiCompatible: true },
    createdAt: '2026-01-01 00:00:00',
  })
  const catalogue = [modelsOf('catalogue', 'Northwind Catalogue')]
  const searches = [{ providerId: 'tavily', credentials: { apiKey: 'tavily-of-the-team' }, extras: { maxResults: 3 } }]

  function openSession(email: string): AccountSession {
    const person = people.find(person => person.email === email)!
    const accessToken = randomBytes(16).toString('hex')
    sessions.set(accessToken, person)
    return { accessToken, role: person.role }
  }

  function exchangeCode(body: Record<string, string>): OrganizationAnswer {
    const login = logins.get(body.code!)
    logins.delete(body.code!)
    const isProven = login?.get('code_challenge') === createHash('sha256').update(body.codeVerifier!).digest('base64url')
      && login.get('nonce') === body.nonce && login.get('redirect_uri') === body.redirectUri
    if (!isProven)
      return [{ statusMessage: 'The code is not valid.' }, 400]
    if (!people.some(({ email }) => email === body.email))
      return [{ statusMessage: 'Northwind has no member with this e-mail.' }, 403]
    return [openSession(body.email!)]
  }

  function answerAccount(request: RecordedRequest, path: string, person: Person): OrganizationAnswer {
    const { method, body } = request
    const isAdmin = person.role === 'admin'
    const [, teamId, list] = /^\/team\/([^/]+)\/(modelProviders|rtdProviders)$/.exec(path) ?? []
    if (teamId) {
      const team = (isAdmin ? teams : person.teams).find(({ id }) => id === teamId)
      if (!team)
        return [{ statusMessage: 'You are not in this team.' }, 403]
      return [{ data: list === 'rtdProviders' ? searches : [modelsOf(teamId, `${team.name} Models`)] }]
    }
    if (path.startsWith('/user/')) {
      if (path === '/user/active-team') {
        if (!teams.some(({ id }) => id === body.teamId))
          return [{ statusMessage: 'There is no such team.' }, 404]
        person.activeTeamId = body.teamId
      }
      else if (method === 'PATCH') {
        person.name = body.name
      }
      return [{ data: person }]
    }
    if (!isAdmin)
      return [{ statusMessage: 'Only administrators may do this.' }, 403]
    if (path.startsWith('/team'))
      return administrate(request, path)
    if (path === '/catalog/rtdProviders')
      return [{ data: searches }]

    const place = catalogue.findIndex(({ id }) => path === `/catalog/modelProviders/${id}`)
    if (place < 0 && path !== '/catalog/modelProviders')
      return [{ statusMessage: 'There is no such provider.' }, 404]
    if (method === 'PUT') {
      for (const entry of body.providers) {
        const known = catalogue.findIndex(({ id }) => id === entry.id)
        catalogue.splice(known < 0 ? catalogue.length : known, known < 0 ? 0 : 1, { createdAt: '2026-01-01 00:00:00', id: randomBytes(8).toString('hex'), ...entry })
      }
    }
    return [{ data: method === 'DELETE' ? catalogue.splice(place, 1) : catalogue[place] ?? catalogue }]
  }

  const state = { isSilent: false, openSession, people }
  const service = await startStandIn(async (request, response) => {
    const { method, path, headers, body } = request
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
    if (pathname === '/app/sso/callback')
      return response.writeHead(200, { 'Content-Type': 'text/html' }).end(await readFile(join(import.meta.dirname, '../../ui/public/sso/callback/index.html')))
    if (pathname.startsWith('/storage/'))
      return artifacts.answerStorage(request, response)
    if (!pathname.startsWith('/api/'))
      return sendJson(response, { statusMessage: `Unknown path ${path}` }, 404)
    if (state.isSilent)
      return

    if (method === 'POST' && pathname === '/api/auth/sso')
      return sendJson(response, ...exchangeCode(body))
    const person = sessions.get(/^Bearer (.+)$/.exec(String(headers.authorization))?.[1] ?? '')
    if (!person)
      return sendJson(response, { statusMessage: 'The token is not valid.' }, 401)
    if (!person.isActive)
      return sendJson(response, { statusMessage: 'Account suspended' }, 403)
    if (pathname.startsWith('/api/artifact'))
      return artifacts.answer(request, response, (person.role === 'admin' ? teams : person.teams).map(({ id }) => id))
    return sendJson(response, ...answerAccount(request, path.slice('/api'.length), person))
  }, port)
  return Object.assign(state, service)
}
