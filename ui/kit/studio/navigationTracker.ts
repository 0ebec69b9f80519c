const STUDIOS = [
  '/settings',
  '/knowledge-stacks',
  '/prompt-studio',
  '/turnstiles',
  '/skills-studio',
  '/persona-studio',
  '/context-studio',
  '/attachments-manager',
  '/toolbox',
]

/** Where "Back" leads out of the studios, and the earlier answers to that. */
export interface NavigationTrack {
  previousRoute: string
  returnStack: string[]
  lastTransition: string
}

const studioOf = (path: string): string | undefined => STUDIOS.find(studio => path.startsWith(studio))

/** Records one route change. Moving inside a studio, or outside of all, does not change where "Back" leads. */
export function trackTransition(track: NavigationTrack, from: string, to: string): NavigationTrack {
  const lastTransition = `${from}\n${to}`
  const next = { ...track, lastTransition }
  const source = studioOf(from)
  const target = studioOf(to)
  if (lastTransition === track.lastTransition || !target || source === target)
    return next
  if (!source)
    return { ...next, returnStack: [], previousRoute: from }
  if (to === track.previousRoute)
    return { ...next, previousRoute: track.returnStack.at(-1) ?? '/', returnStack: track.returnStack.slice(0, -1) }
  if (track.previousRoute === from)
    return next
  return { ...next, previousRoute: from, returnStack: [...track.returnStack, track.previousRoute] }
}
