import type { McpServerFailure, SessionServerConfig } from '#shared/channels/tools.ts'
import type { LoginBasics } from './loginBasics.ts'
import { describeError } from '#shared/tools/describeError.ts'
import { askForAccess } from '../serverAccess.ts'
import { askForMore } from './completeLogin.ts'
import { createLoginProvider, isAutomaticLogin } from './loginProvider.ts'
import { endpointOf, isPending, readFlow, recordsOf } from './loginRecords.ts'

/**
 * Whether the server has answered with a page or other data in the place of a login. With a 403 it only
 * refuses to register the program: the user may have a registration of their own. With 429 or 5xx it is
 * busy.
 */
const isNoLogin = (message: string) => /Invalid OAuth error response|JSON|"issuer"/.test(message) && !/^HTTP (?:403|429|5)/.test(message)

/** What a session needs to log in to a server; nothing where no login is to be sought. */
export async function loginForSession(basics: LoginBasics, config: SessionServerConfig) {
  const { secrets, log, times, running } = basics
  const type = config.auth?.type
  const hasHeader = Object.keys(config.headers ?? {}).some(name => name.toLowerCase() === 'authorization')
  if (type === 'none' || type === 'bearer' || (hasHeader && type !== 'oauth') || !URL.canParse(config.url ?? ''))
    return undefined

  const endpoint = endpointOf(config)
  const records = recordsOf(secrets, endpoint)
  const tokens = await records.get('tokens').catch(() => {
    // The stored login stays: the keyring that holds its key may only be locked.
    throw Object.assign(new Error('The server wants a login: the one that is kept cannot be read now.'), { needsLogin: true })
  })
  if (!tokens) {
    if (isPending(await readFlow(records), times.pending))
      throw Object.assign(new Error('The login in your browser is not finished yet'), { needsLogin: true })
    if (isAutomaticLogin(config) && await records.get('client'))
      await records.remove('client', 'pkce', 'lastAuthUrl', 'flow')
  }
  const provider = createLoginProvider(basics, config)

  return {
    provider,
    /** Nothing when the login was not the reason. */
    async explainFailure(message: string): Promise<Pick<McpServerFailure, 'message' | 'needsLogin'> | undefined> {
      if (message.includes('Server returned 403 after trying upscoping'))
        await recover()
      if (!provider.isWanted())
        return undefined
      if (running.get(endpoint) === provider)
        return { message: 'The server wants a login. Complete it in your browser, then try again.', needsLogin: true }
      if (isNoLogin(message))
        return { message: 'The server refuses access and offers no login. Check its key.' }
      return { message: `The server wants a login. Set it up in the Toolbox: ${message.replace(/: Invalid OAuth error response.*/s, '')}`, needsLogin: true }
    },
  }

  async function recover() {
    try {
      const access = await askForAccess(endpoint, records)
      if (access.kind !== 'needsScope')
        return
      await askForMore(provider, { endpoint, records, access })
      log.info('Restarted OAuth authorization with broader scope for tool %s', config.toolId)
    }
    catch (error) {
      log.warn('Failed to restart insufficient-scope OAuth flow for tool %s: %s', config.toolId, describeError(error))
    }
  }
}
