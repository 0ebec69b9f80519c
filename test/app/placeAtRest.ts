import type { Locator } from 'playwright-core'

/** How far down an element stands once the page has come to rest. */
export async function placeAtRest(element: Locator): Promise<number> {
  const placeOf = async () => (await element.boundingBox())!.y
  const drawFrames = () => element.page().evaluate(() => new Promise<void>((resolve) => {
    let left = 60
    const draw = () => left-- > 0 ? void requestAnimationFrame(draw) : resolve()
    draw()
  }))
  for (let place = await placeOf(); ;) {
    await drawFrames()
    const next = await placeOf()
    if (next === place)
      return place
    place = next
  }
}
