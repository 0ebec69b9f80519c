import { findControls, firstFreePlace } from './freePlace.ts'

const STEP = 8

/** How far above the window's lower edge something of this size stands at the end of the line, so that it covers no control. */
export function lowestFreePlace({ seeker, width, height, edge }: { seeker: string, width: number, height: number, edge: number }): number {
  const { clientWidth, clientHeight, dir } = document.documentElement
  const left = dir === 'rtl' ? edge : clientWidth - edge - width
  const places = Array.from({ length: Math.floor(clientHeight / 2 / STEP) }, (_, index) => {
    const lower = clientHeight - edge - index * STEP
    return { left, right: left + width, top: lower - height, bottom: lower }
  })
  return clientHeight - firstFreePlace(places, findControls(seeker))!.bottom
}
