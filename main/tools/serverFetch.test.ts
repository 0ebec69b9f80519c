/*
 * Plays a token service that fails twice before it answers, to show that renewals with the same
 * refresh token share one request and that a failed one is not kept.
 */
import { expect, it, vi } from 'vitest'
import { startStandIn } from '#test/world/standIn.ts'
import { serverFetch } from './serverFetch.ts'

it('renews a login anew when nothing, or half an answer, came before', async () => {
  const limits: AbortController[] = []
  // `push` returns the new length, so one less is the index of the controller just added.
  const limited = vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => limits[limits.push(new AbortController()) - 1]!.signal)
  const endPatience = () => setTimeout(() => limits.forEach(limit => limit.abort(new DOMException('Too late', 'TimeoutError'))), 100)
  const service = await startStandIn((_, response) => {
    if (service.requests.length > 2)
      return response.end('{"access_token":"new"}')
    if (service.requests.length > 1)
      response.write('{"access')
    endPatience()
  })
  const renew = () => serverFetch(`${service.address}/mcp`)(`${service.address}/token`, { method: 'POST', body: new URLSearchParams({ grant_type: 'refresh_token', refresh_token: 'old' }) })
    .then(response => response.text(), (error: Error) => error.name)
  expect(await Promise.all([renew(), renew()])).toEqual(['TimeoutError', 'TimeoutError'])
  // The second request stalls after `{"access`, which has to count as a failure. The third
  // succeeds, and the last call gets its kept answer without a fourth request.
  expect([await renew(), await renew(), await renew()]).toEqual(['TimeoutError', '{"access_token":"new"}', '{"access_token":"new"}'])
  expect(service.requests).toHaveLength(3)
  limited.mockRestore()
  await service.stop()
})
