/*
 * Checks which fields of a provider form are reported as incomplete or wrong, and when an API key
 * is required. Each row lays a partial state over an empty form and compares the names of the
 * reported fields, so an empty string means that nothing is missing. The definitions come from the
 * real lookup, so the vendor ids in the rows must exist there.
 */
import type { ProviderFormState } from './providerFormState.ts'
import { expect, it } from 'vitest'
import { memoizedFindModelItemByProviderId } from '../providers/providerDefinitions.ts'
import { findProviderFormProblems, isCredentialRequired } from './providerFormState.ts'

const model = { id: 'm-ok', label: 'Good' }
/**
 * Knows a single variable. The row with "{{LAB}}" passes because the address is judged after this
 * replacement.
 */
const substitute = (text: string) => text.replace('{{LAB}}', 'https://lab.example/v1')
const noHeaders = { hasHeaders: false, valid: true }

it.each<[string, string, Partial<ProviderFormState>, string]>([
  ['an own server without models', 'openaiCompatible', { extras: { inferenceEndpoint: 'http://127.0.0.1:8080/v1' } }, ''],
  ['an address of the environment', 'openaiCompatible', { extras: { inferenceEndpoint: '{{LAB}}' } }, ''],
  ['an address without its beginning', 'openaiCompatible', { extras: { inferenceEndpoint: 'localhost:8080/v1' }, models: [model] }, 'inferenceEndpoint'],
  ['an own server without address', 'ollamaRemote', { extras: { inferenceEndpoint: ' ' } }, 'inferenceEndpoint'],
  ['a vendor without key and models', 'openai', { credentials: { apiKey: ' ' } }, 'apiKey models'],
  ['a vendor with both', 'openai', { credentials: { apiKey: 'key' }, models: [model] }, ''],
  ['a name too long for any list', 'openai', { name: 'n'.repeat(300), credentials: { apiKey: 'key' }, models: [model] }, 'name'],
  ['a key that was copied while it was masked', 'openaiCompatible', { credentials: { apiKey: 'sk-••••abcd' }, extras: { inferenceEndpoint: 'https://a.example/v1' } }, 'apiKey'],
  ['an API key without region', 'amazonBedrock', { credentials: { authMode: 'apiKey', apiKey: 'key' }, models: [model] }, 'region'],
  ['the name of a region in place of its code', 'amazonBedrock', { credentials: { authMode: 'apiKey', apiKey: 'key', region: 'US East (N. Virginia)' }, models: [model] }, 'region'],
  ['half of the access keys', 'amazonBedrock', { credentials: { region: 'eu-central-1', accessKeyId: 'id' }, models: [model] }, 'secretAccessKey'],
])('says of %s what is missing', (_, vendorId, state, expected) => {
  const problems = findProviderFormProblems({
    definition: memoizedFindModelItemByProviderId(vendorId)!,
    state: { name: '', credentials: {}, models: [], extras: {}, ...state },
    headers: noHeaders,
    isEditing: false,
    substitute,
  })
  // The order counts, since the keys are joined as they were added: "models apiKey" would not
  // match "apiKey models".
  expect(Object.keys(problems).join(' ')).toBe(expected)
})

it('asks for a key only where one is needed', () => {
  const isRequired = (vendorId: string, headers = noHeaders) => isCredentialRequired(memoizedFindModelItemByProviderId(vendorId)!, 'apiKey', headers)
  // The third call shows that custom headers leave an optional key optional.
  expect([isRequired('openai'), isRequired('openaiCompatible'), isRequired('openaiCompatible', { hasHeaders: true, valid: true })]).toEqual([true, false, false])
})
