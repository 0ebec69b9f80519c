/*
 * Translates between a server config and the fields of a form. parseConfig fills the reactive
 * state, and buildConfig derives a config from it again, leaving out empty headers and login
 * fields. Fields of a login type that is not selected may keep old values, because buildAuth reads
 * just those of the current type.
 */
import type { McpServerAuth, McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import { computed, reactive } from 'vue'
import { tryParseJson } from '#ui/core/json.ts'
import { isWebAddress } from '#ui/core/texts/webAddresses.ts'
import { isHttpTool } from '../../servers/serverConfig.ts'

type HttpAuthType = 'oauth-dynamic' | 'oauth' | 'bearer' | 'none'

/**
 * A function, so that every reset gets a fresh object and edits do not alter the defaults.
 */
const noOauth = () => ({ dcrTokenEndpointAuthMethod: 'none', clientId: '', clientSecret: '', scope: '', redirectUrlOverride: '' })
const OWN_CLIENT = ['clientId', 'clientSecret', 'scope', 'redirectUrlOverride'] as const

/** A server that is reached over HTTP, as a form describes it. */
export function useHttpMcpServerForm() {
  const state = reactive({
    url: '',
    authType: 'oauth-dynamic' as HttpAuthType,
    bearerToken: '',
    oauthConfig: noOauth(),
    headers: [] as { key: string, value: string }[],
  })

  function buildAuth(): McpServerAuth | undefined {
    const { authType, bearerToken, oauthConfig } = state
    switch (authType) {
      case 'bearer':
        return bearerToken ? { type: 'bearer', token: bearerToken } : undefined
      case 'oauth-dynamic':
        return {
          type: 'oauth',
          mode: authType,
          dcrTokenEndpointAuthMethod: oauthConfig.dcrTokenEndpointAuthMethod,
          ...(oauthConfig.scope && { scope: oauthConfig.scope }),
        }
      case 'oauth':
        // Empty fields are dropped: with clientId 'me', clientSecret 'sh' and the rest empty, only
        // these two join type and mode.
        return { type: 'oauth', mode: authType, ...Object.fromEntries(OWN_CLIENT.map(name => [name, oauthConfig[name]]).filter(([, value]) => value)) }
      case 'none':
        return undefined
    }
  }

  const buildConfig = computed((): McpServerConfig => {
    // Half-filled rows are skipped. Of two rows with the same name the later wins, as
    // Object.fromEntries overwrites the earlier.
    const headers = state.headers.filter(({ key, value }) => key && value)
    const auth = buildAuth()
    return {
      transport: 'http',
      url: state.url,
      ...(headers.length > 0 && { headers: Object.fromEntries(headers.map(({ key, value }) => [key, value])) }),
      ...(auth && { auth }),
    }
  })

  /** False, and nothing changes, if the input describes no HTTP server. */
  function parseConfig(input: unknown): boolean {
    const config = (typeof input === 'string' ? tryParseJson(input) : input) as McpServerConfig | null
    // All checks come before the first assignment, so refused input leaves the form as it was.
    if (!config || typeof config !== 'object' || !isHttpTool(config))
      return false
    const { url, headers, auth } = config
    state.url = url ?? ''
    state.headers = Object.entries(headers ?? {}).map(([key, value]) => ({ key, value: String(value) }))
    if (auth?.type === 'bearer') {
      state.authType = 'bearer'
      state.bearerToken = auth.token ?? ''
    }
    else if (auth?.type === 'oauth') {
      // A known mode is taken as it is. Without one, a client ID or secret points to an own
      // client: clientSecret 'sh' alone gives 'oauth', neither gives 'oauth-dynamic'.
      state.authType = auth.mode === 'oauth' || auth.mode === 'oauth-dynamic' ? auth.mode : auth.clientId || auth.clientSecret ? 'oauth' : 'oauth-dynamic'
      // A missing method is read as client_secret_post, although an empty form starts with 'none'.
      state.oauthConfig = {
        dcrTokenEndpointAuthMethod: auth.dcrTokenEndpointAuthMethod ?? 'client_secret_post',
        clientId: auth.clientId ?? '',
        clientSecret: auth.clientSecret ?? '',
        scope: auth.scope ?? '',
        redirectUrlOverride: auth.redirectUrlOverride ?? '',
      }
    }
    else {
      state.authType = 'none'
    }
    return true
  }

  return {
    state,
    buildConfig,
    configJson: computed(() => JSON.stringify(buildConfig.value, null, 2)),
    isValid: computed(() => isWebAddress(state.url) && (state.authType !== 'bearer' || state.bearerToken.trim() !== '')),
    parseConfig,
    // Ends at 'none', unlike a new form, which starts at 'oauth-dynamic'.
    reset: () => void Object.assign(state, { url: '', authType: 'none', bearerToken: '', oauthConfig: noOauth(), headers: [] }),
    addHeader: () => void state.headers.push({ key: '', value: '' }),
    removeHeader: (index: number) => void state.headers.splice(index, 1),
  }
}

export type HttpMcpServerForm = ReturnType<typeof useHttpMcpServerForm>
