/*
 * Checks the form for HTTP servers in both directions: what parseConfig reads, buildConfig has to
 * write back equal. The other cases cover guessed login types, refused input, header rows and
 * validity. Every test makes its own form, so no state carries over.
 */
import { expect, it } from 'vitest'
import { useHttpMcpServerForm } from './httpMcpServerForm.ts'

const url = 'https://tools.example/mcp'

// The oauth configs spell out their mode, since buildConfig writes it even where the input has
// none.
it.each([
  { transport: 'http', url, headers: { 'X-A': '1' }, auth: { type: 'bearer' as const, token: 'tk' } },
  { transport: 'http', url, auth: { type: 'oauth' as const, mode: 'oauth-dynamic', dcrTokenEndpointAuthMethod: 'none', scope: 'read' } },
  { transport: 'http', url, auth: { type: 'oauth' as const, mode: 'oauth', clientId: 'me', clientSecret: 'sh' } },
  { transport: 'http', url },
])('writes %j as it has read it', (config) => {
  const form = useHttpMcpServerForm()
  expect(form.parseConfig(config)).toBe(true)
  expect(form.buildConfig.value).toEqual(config)
})

it('knows an own client by its secret, and leaves the fields alone for anything but such a server', () => {
  const form = useHttpMcpServerForm()
  form.parseConfig({ type: 'http', url, auth: { type: 'oauth', clientSecret: 'sh' } })
  expect(form.state).toMatchObject({ authType: 'oauth', oauthConfig: { dcrTokenEndpointAuthMethod: 'client_secret_post' } })
  // The array is evaluated from left to right, so the address is read after both refused inputs.
  expect([form.parseConfig({ command: 'node' }), form.parseConfig('{'), form.state.url]).toEqual([false, false, url])
})

it('takes headers with name and value only, the later one of two', () => {
  const form = useHttpMcpServerForm()
  form.parseConfig({ transport: 'http', url })
  form.state.headers = [{ key: 'A', value: '' }, { key: '', value: 'x' }, { key: 'B', value: '1' }, { key: 'B', value: '2' }]
  expect(form.buildConfig.value.headers).toEqual({ B: '2' })
  form.state.authType = 'bearer'
  form.state.bearerToken = ' '
  expect(form.isValid.value).toBe(false)
})

it('takes no address without its beginning', () => {
  const form = useHttpMcpServerForm()
  // No login is set, so the address alone decides.
  Object.assign(form.state, { url: 'localhost:3000/mcp', authType: 'none' })
  expect(form.isValid.value).toBe(false)
})
