/*
 * Runs the deletion against a real HTTP server in the test and checks the request, the error
 * handed on and the reload of the registry.
 */
import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, onTestFinished, vi } from 'vitest'
import { sendJson, startStandIn } from '#test/world/standIn.ts'
import { deleteOllamaModel } from './deleteOllamaModel.ts'

/**
 * Hoisted, because `vi.mock` is moved above the imports and its factory needs this function.
 */
const reload = vi.hoisted(() => vi.fn())
vi.mock('#ui/models/registry/languageModelsRegistryStore.ts', () => ({ useLanguageModelsRegistryStore: () => ({ loadLanguageModels: reload }) }))

it('deletes a model from its server with the server\'s token, and hands on why it could not', async () => {
  // Answers 200 just when method, path, token and model are all right, so a mistake in one of them
  // shows as a 404.
  const server = await startStandIn(({ method, path, headers, body }, response) => method === 'DELETE' && path === '/api/delete' && headers.authorization === 'Bearer key' && body.model === 'a:1b'
    ? response.writeHead(200).end()
    : sendJson(response, { error: 'model not found' }, 404))
  onTestFinished(server.stop)
  setActivePinia(createPinia())
  // The endpoint ends in `/v1` and carries the token as a query, yet the request must go to
  // `/api/delete` with the token in its header.
  const provider = { metadata: { extras: { inferenceEndpoint: `${server.address}/v1?token=key` }, credentials: null } } as unknown as LanguageModelProvider
  expect(await deleteOllamaModel('a:1b', provider)).toMatchObject({ isOk: true })
  expect(await deleteOllamaModel('b:1b', provider)).toMatchObject({ error: { message: 'model not found' } })
  // Two deletions but one reload: the failed one must leave the registry alone.
  expect(reload).toHaveBeenCalledExactlyOnceWith(true)
})
