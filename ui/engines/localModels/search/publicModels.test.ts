import type { ModelHub } from '#test/world/modelHub.ts'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { overrideAddresses } from '#shared/addresses.ts'
import { startModelHub } from '#test/world/modelHub.ts'
import { listModelFiles, listWholeModel, readModelCard, searchPublicModels } from './publicModels.ts'

let hub: ModelHub
beforeAll(async () => {
  // The length of a text is the size of its file: '4444' counts as 4 bytes. The second part of the
  // large model is put before the first, to show that order does not matter.
  hub = await startModelHub({ repositories: {
    'acme/Tiny-GGUF': {
      'README.md': '---\nlicense: mit\n---\n\n# Tiny\n\n---\nSmall.',
      'Tiny-Q8_0.gguf': '88888888',
      'Tiny-UD-Q4_K_XL.gguf': '4444',
      'big/Tiny-BF16-00002-of-00002.gguf': '16161616',
      'big/Tiny-BF16-00001-of-00002.gguf': '16161616',
      'custom.gguf': '1',
      'mmproj-F16.gguf': 'eyes',
      'imatrix_acme.gguf': 'statistics',
    },
    'other/Tiny-GGUF': { 'a.gguf': '' },
    'gated/Tiny-GGUF': { 'a.gguf': '' },
    'mlx-community/Tiny-4bit': { 'model.safetensors': '44444', 'config.json': '{}' },
    'acme/linked': { 'README.md': '[![Logo](logo.png)](docs/use.md) <img width="9" src="./a.png"> [Part](#part) [Site](https://site.example) `x[0](y)`' },
    'acme/tiny': { 'model.safetensors': '', 'README.txt': '' },
  } })
  overrideAddresses({ modelHub: hub.address })
})
// The addresses are reset before the server stops, so that nothing is left pointing to it.
afterAll(async () => {
  overrideAddresses({})
  await hub.stop()
})

// A pasted address finds the same repository as "owner/name". The gated repository has a matching
// name too, but is left out.
it.each([
  ['tiny', ['other/Tiny-GGUF', 'acme/Tiny-GGUF']],
  ['acme/Tiny-GGUF', ['acme/Tiny-GGUF']],
  ['https://hub.example/acme/Tiny-GGUF/tree/main', ['acme/Tiny-GGUF']],
  ['nothing', []],
])('finds what everyone may install by "%s"', async (query, ids) => {
  expect((await searchPublicModels(query)).map(({ id }) => id)).toEqual(ids)
})

// Helper files such as mmproj and imatrix are no models. The two parts of 8 bytes become one entry
// of 16, named by the first part.
it('lists each model of a repository once, with the size of all its parts', async () => {
  expect(await listModelFiles('acme/Tiny-GGUF')).toMatchObject([
    { path: 'custom.gguf', label: 'custom', size: 1 },
    { path: 'Tiny-UD-Q4_K_XL.gguf', label: 'UD-Q4_K_XL', size: 4 },
    { path: 'Tiny-Q8_0.gguf', label: 'Q8_0', size: 8, parts: [{ path: 'Tiny-Q8_0.gguf', size: 8 }] },
    { path: 'big/Tiny-BF16-00001-of-00002.gguf', label: 'BF16', size: 16, parts: [{ path: 'big/Tiny-BF16-00001-of-00002.gguf', size: 8 }, { path: 'big/Tiny-BF16-00002-of-00002.gguf', size: 8 }] },
  ])
  expect(await listModelFiles('acme/tiny')).toEqual([])
})

// 'acme/tiny' has safetensors as well but is not by the converting author. The size of 5 comes
// from the weights alone, without config.json.
it('finds whole repositories for engines that read them, by those who convert them', async () => {
  expect(await searchPublicModels('tiny', ['mlx', 'gguf'])).toMatchObject([{ id: 'other/Tiny-GGUF', format: 'gguf' }, { id: 'acme/Tiny-GGUF' }, { id: 'mlx-community/Tiny-4bit', format: 'mlx' }])
  expect(await listWholeModel('mlx-community/Tiny-4bit')).toMatchObject([{ path: '', label: '4bit', size: 5 }])
})

// Only the block at the very start is cut off, the later line of dashes stays. Pictures lead to
// `resolve`, links to `blob`; anchors, whole addresses and code are left as they are.
it('reads the card of a model that has one', async () => {
  expect(await readModelCard('acme/Tiny-GGUF')).toBe('# Tiny\n\n---\nSmall.')
  expect(await readModelCard('acme/tiny')).toBe('')
  const place = `${hub.address}/acme/linked`
  expect(await readModelCard('acme/linked')).toBe(`[![Logo](${place}/resolve/main/logo.png)](${place}/blob/main/docs/use.md) <img width="9" src="${place}/resolve/main/a.png"> [Part](#part) [Site](https://site.example) \`x[0](y)\``)
})
