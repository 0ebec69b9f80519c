/*
 * Checks that links of the program's scheme reach a listener once each and in order, whether they
 * came before or after it, and that other addresses and arguments are dropped.
 */
import { expect, it } from 'vitest'
import { createDeepLinks } from './deepLinks.ts'

it('hands over the address among a launch\'s arguments, also to a listener that comes later', () => {
  const links = createDeepLinks()
  links.openFromArguments(['/usr/bin/node', 'main/index.ts', '--flag', 'vorn://sso/callback?code=1'])
  const opened: string[] = []
  links.onOpen(address => opened.push(address))
  links.open('https://outside.example/')
  links.openFromArguments(['vorn://sso/callback?code=2'])
  expect(opened).toEqual(['vorn://sso/callback?code=1', 'vorn://sso/callback?code=2'])
})
