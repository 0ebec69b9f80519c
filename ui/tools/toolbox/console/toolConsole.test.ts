/*
 * Checks the pure conversions of the console without starting a server: schema to form fields,
 * typed text to arguments, and answer blocks to what is shown.
 */
import { expect, it } from 'vitest'
import { toArguments, toFeature, toResultEntry } from './toolConsole.ts'

it('sends what was typed as the types that the server asks for', () => {
  const { properties } = toFeature({
    name: 'search',
    inputSchema: {
      type: 'object',
      required: ['query'],
      properties: { query: { type: 'string' }, limit: { type: 'integer' }, deep: { type: 'boolean' }, tags: { type: 'array' }, page: { anyOf: [{ type: 'integer' }, { type: 'null' }] }, from: { type: ['string', 'number'] }, size: { type: 'number' } },
    },
  })
  // `query` stays the text "42" since its type is string, while `limit` becomes the number 3.
  // `from` allows both and stays text. The blank optional `size` is left out, as is the entry
  // without a name below.
  const typed: Record<string, string> = { query: '42', limit: '3', deep: 'true', tags: '["a"]', page: '2', from: '1', size: '' }
  const values = properties.map(property => ({ name: property.name, value: typed[property.name]!, property }))
  expect(toArguments([...values, { name: 'own', value: '7' }, { name: '', value: 'x' }], text => text)).toEqual({ query: '42', limit: 3, deep: true, tags: ['a'], page: 2, from: '1', own: '7' })
})

it('fills variables into what the user typed, not into the choices of a server', () => {
  const { properties } = toFeature({ name: 'send', inputSchema: { type: 'object', properties: { to: { type: 'object' }, kind: { type: 'string', enum: ['{KEY}'] } } } })
  // The filled-in text contains quotes, which would break the JSON of `to` if variables were
  // replaced before parsing.
  const values = [{ name: 'to', value: '{"key":"{KEY}"}', property: properties[0]! }, { name: 'kind', value: '{KEY}', property: properties[1]! }]
  expect(toArguments(values, text => text.replace('{KEY}', 'say "hi"'))).toEqual({ to: { key: 'say "hi"' }, kind: '{KEY}' })
})

// "12" is valid JSON too, but only objects and lists count as data.
it.each([
  [{ type: 'text' as const, text: ' {"a":1} ' }, { kind: 'data', data: { a: 1 } }],
  [{ type: 'text' as const, text: '12' }, { kind: 'text', text: '12' }],
  [{ type: 'image' as const, data: 'AA==', mimeType: 'image/png' }, { kind: 'image', address: 'data:image/png;base64,AA==' }],
])('shows %j', (block, expected) => {
  expect(toResultEntry(block)).toEqual(expected)
})
