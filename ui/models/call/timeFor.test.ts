import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestModelProvider } from '#test/testModelProvider.ts'
import { useLanguageModelsRegistryStore } from '../registry/languageModelsRegistryStore.ts'
import { timeFor } from './timeFor.ts'

beforeEach(() => setActivePinia(createPinia()))

it.each([
  ['a server in the own network', 'openaiCompatible', 'http://192.168.1.7:8080/v1', 20 * 60_000],
  ['a provider outside', 'openaiCompatible', 'https://api.example.com/v1', 90_000],
  ['a provider whose address is known', 'openai', undefined, 90_000],
  ['the CLI proxy, which passes on what it gets', 'zivuCliProxy-claude', 'http://127.0.0.1:8317/v1', 90_000],
])('gives time to %s', (_, vendorId, inferenceEndpoint, expected) => {
  // A Pinia store is one object per Pinia, so timeFor meets this spy when it fetches the store
  // itself.
  vi.spyOn(useLanguageModelsRegistryStore(), 'findLanguageModelProvider').mockReturnValue(createTestModelProvider({ vendorId, models: {}, extras: { inferenceEndpoint } }))
  expect(timeFor({ providerId: 'record' }, 90_000)).toBe(expected)
})
