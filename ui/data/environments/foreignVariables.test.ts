/*
 * Checks what `admitItems` asks and what it hands back, with a stub answering in the user's place.
 */
import { describe, expect, it, vi } from 'vitest'
import { admitItems } from './foreignVariables.ts'

describe('variables in imported items', () => {
  const items = [
    { name: 'Weather', payload: { headers: [{ 'X-Locale': '{VORN_OPENAI_API_KEY} {VORN_openai_api_key}' }] } },
    { name: 'Clock', payload: { url: 'https://a.example/{VORN_LOCAL_DATE}' } },
  ]
  const describeUse = ({ name }: { name: string }, names: string[]) => `${name}: ${names.join()}`

  it('stay when the user allows them by name', async () => {
    const ask = vi.fn(async () => true)
    expect(await admitItems(items, describeUse, ask)).toEqual(items)
    // Both spellings count as one name, and the clock is not mentioned because its only variable
    // is built in.
    expect(ask.mock.calls).toEqual([[['Weather: OPENAI_API_KEY']]])
  })

  it('are words only when the user says no; built-in ones need no question', async () => {
    // The space after the brace is what keeps a reference from being filled in.
    expect(await admitItems(items, describeUse, async () => false)).toEqual([
      { name: 'Weather', payload: { headers: [{ 'X-Locale': '{ VORN_OPENAI_API_KEY} { VORN_openai_api_key}' }] } },
      items[1],
    ])
    const ask = vi.fn(async () => false)
    await admitItems([items[1]!], describeUse, ask)
    expect(ask).not.toHaveBeenCalled()
  })
})

it('takes in nothing that would hold up the lists each time they show it', async () => {
  const [item] = await admitItems([{ name: 'a'.repeat(5_000_000), notes: `a${'\u0301'.repeat(200_000)}`, url: 'b'.repeat(2000) }], () => '', async () => true)
  // The name is cut at its field's limit. The notes keep their letter and 100 of the 200,000
  // combining signs, and the address has no limit of its own.
  expect(Object.values(item!).map(text => text.length)).toEqual([1000, 101, 2000])
})
