import { afterEach, expect, it } from 'vitest'
import { overrideAddresses } from '#shared/addresses.ts'
import { startStandIn } from '#test/world/standIn.ts'
import { LOCAL_CATALOGUE_MAX_BYTES } from '../modelConstants.ts'
import { fetchLocalModelsCatalogue } from './fetchLocalModelsCatalogue.ts'
import { parseLocalModelsCatalogue, shippedLocalModelsCatalogue } from './localModelsCatalogue.ts'

/**
 * The space in the file name must stay in the id but become `%20` in the address. The second
 * llamacpp install has to be ignored, as the first one counts.
 */
const model = { id: 'a', name: 'A', capabilities: ['code'], installs: [{ runtime: 'llamacpp', repository: 'o/r', file: 'a b.gguf', size_bytes: 2_500_000_000 }, { runtime: 'llamacpp', repository: 'o/r', file: 'later.gguf' }] }
/**
 * Model `e` only embeds and has only an MLX install, so it is dropped. Collection `c` then keeps
 * just `a`, and `empty` disappears.
 */
const catalogue = {
  generated_at: '2026-01-02T00:00:00Z',
  models: [model, { id: 'e', name: 'E', capabilities: ['embeddings'], installs: [{ runtime: 'mlx', repository: 'o/e' }] }],
  collections: [{ id: 'c', title: 'C', description: '', models: ['e', 'a'] }, { id: 'empty', title: '', description: '', models: ['e'] }],
}

it('keeps what an engine can run', () => {
  expect(parseLocalModelsCatalogue(catalogue)).toMatchObject({
    version: Date.UTC(2026, 0, 2),
    models: [{ id: 'a', purpose: { coding: true, streaming: true }, formats: { gguf: { id: 'o/r/a b.gguf', downloadUrl: 'https://huggingface.co/o/r/resolve/main/a%20b.gguf', storage: '2.5 GB' } } }],
    collections: [{ id: 'c', models: ['a'] }],
  })
  // An empty list of models is allowed; the missing `generated_at` is what makes this throw.
  expect(() => parseLocalModelsCatalogue({ models: [] })).toThrow()
})

it('ships the size of every model, and every model that its collections name', () => {
  expect(shippedLocalModelsCatalogue().models.flatMap(({ formats }) => Object.values(formats)).filter(({ storage }) => !storage)).toEqual([])
  expect(shippedLocalModelsCatalogue().collections.map(({ models }) => models.length)).toEqual([4, 5, 5, 5])
})

/**
 * Does nothing until a test starts a server, because `afterEach` also runs after the tests that
 * need none.
 */
let stop = async () => {}
afterEach(async () => {
  overrideAddresses({})
  await stop()
})

// The large answer is padded with spaces to one byte over the limit. It remains valid JSON, so
// nothing but the size check can refuse it.
it.each([
  ['reads a catalogue', (text: string) => ({ status: 200, text }), undefined],
  ['refuses one that is too large', (text: string) => ({ status: 200, text: text.padEnd(LOCAL_CATALOGUE_MAX_BYTES + 1) }), 'Local models catalog exceeds its size limit'],
  ['refuses a redirect', () => ({ status: 302, text: '' }), 'fetch failed'],
  ['tells when there is none', () => ({ status: 404, text: '' }), 'Local models catalog is unavailable'],
])('%s from the server', async (_, answer, failure) => {
  const { status, text } = answer(JSON.stringify(catalogue))
  const server = await startStandIn((_, response) => response.writeHead(status, { Location: '/elsewhere' }).end(text))
  stop = server.stop
  overrideAddresses({ assets: server.address })
  if (failure)
    await expect(fetchLocalModelsCatalogue()).rejects.toThrow(failure)
  else
    expect(await fetchLocalModelsCatalogue()).toMatchObject({ models: [{ id: 'a' }] })
})
