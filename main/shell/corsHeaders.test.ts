/*
 * Checks which answers are opened to the page and which keep their headers.
 */
import { expect, it } from 'vitest'
import { openResponseToPage } from './corsHeaders.ts'

/**
 * The name is in lower case on purpose: the server's own entry must be replaced in this spelling
 * too, since browsers refuse an answer with two allowed origins.
 */
const own = [{ name: 'access-control-allow-origin', value: 'https://theirs.example' }, { name: 'content-type', value: 'text/plain' }]

it.each(['https://api.example/v1', 'http://127.0.0.1:11434/api'])('lets the page read %s', (address) => {
  const headers = openResponseToPage(address, own)!
  expect(headers).toContainEqual({ name: 'content-type', value: 'text/plain' })
  expect(headers.filter(({ name }) => name.toLowerCase() === 'access-control-allow-origin')).toEqual([{ name: 'Access-Control-Allow-Origin', value: '*' }])
})

it('leaves local engines and our own files their headers', () => {
  expect(openResponseToPage('http://localhost:11434/api', own)).toBeUndefined()
})
