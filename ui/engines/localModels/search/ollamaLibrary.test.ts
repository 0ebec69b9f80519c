// @vitest-environment happy-dom
import { expect, it, onTestFinished } from 'vitest'
import { overrideAddresses } from '#shared/addresses.ts'
import { startOllamaLibrary } from '#test/world/ollamaLibrary.ts'
import { searchOllamaLibrary } from './ollamaLibrary.ts'

// The stop is registered before the first expectation, so the server also ends where one fails.
// The tag 'latest' comes first and is there even for a model without sizes.
it('finds the models of the library with their sizes, the most used first', async () => {
  const library = await startOllamaLibrary()
  onTestFinished(library.stop)
  overrideAddresses({ ollamaLibrary: library.address })
  expect(await searchOllamaLibrary('granny')).toEqual([
    { id: 'granny-vision', format: 'ollama', description: 'She sees & knits.', downloads: 4_100_000, likes: 0, tags: ['latest'] },
    { id: 'granny', format: 'ollama', description: 'She knits.', downloads: 12_500, likes: 0, tags: ['latest', '1b', '4b'] },
  ])
  // A search without matches is an empty list and no error.
  expect(await searchOllamaLibrary('nobody')).toEqual([])
})
