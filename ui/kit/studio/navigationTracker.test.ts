/*
 * Plays route changes through the pure `trackTransition`, handing each result to the next call as
 * its state.
 */
import { expect, it } from 'vitest'
import { trackTransition } from './navigationTracker.ts'

const start = { previousRoute: '/', returnStack: [], lastTransition: '' }
/**
 * `slice(1)` shifts the list by one, so `paths[index]` is the page before `to`.
 */
const walk = (...paths: string[]) => paths.slice(1).reduce((track, to, index) => trackTransition(track, paths[index]!, to), start as Parameters<typeof trackTransition>[0])

it('leads back through the studios to where one came from', () => {
  const path = ['/chat', '/settings/a', '/settings/c', '/toolbox/b', '/prompt-studio/c']
  let track = walk(...path)
  const backs: string[] = []
  for (let at = path.at(-1)!; at !== '/chat'; at = backs.at(-1)!) {
    backs.push(track.previousRoute)
    track = trackTransition(track, at, track.previousRoute)
  }
  // Settings is left from `/settings/c`, so the way back skips `/settings/a`; moves within a
  // studio are not recorded.
  expect(backs).toEqual(['/toolbox/b', '/settings/c', '/chat'])
  expect(track.returnStack).toEqual([])
})

it('counts a transition that is reported twice once', () => {
  const once = walk('/chat', '/settings', '/toolbox')
  expect(trackTransition(once, '/settings', '/toolbox')).toEqual(once)
})
