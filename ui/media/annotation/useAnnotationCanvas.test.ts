// @vitest-environment happy-dom
import { createPinia, setActivePinia } from 'pinia'
import { expect, it } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { useAnnotationCanvas } from './useAnnotationCanvas.ts'

// Texts are added at the press itself and start no draft, so the presses need no pointer-up
// between them.
it('places a text that was typed after the press on the picture, once', () => {
  setActivePinia(createPinia())
  const canvas = Object.assign(document.createElement('canvas'), {
    // The canvas is shown at half the picture's size, so a press at 10 lands on pixel 20.
    getBoundingClientRect: () => ({ left: 0, top: 0, width: 100, height: 100 }),
    setPointerCapture() {},
    // Without a context `draw` returns early; only the list of annotations is under test.
    getContext: () => null,
  }) as unknown as HTMLCanvasElement
  const picture = { width: 200, height: 200 } as ImageBitmap
  const { choice, annotations, placeTypedText, onPointerDown } = effectScope().run(() => useAnnotationCanvas(shallowRef(canvas), shallowRef(picture)))!
  const press = (place: number) => onPointerDown({ button: 0, pointerId: 1, clientX: place, clientY: place } as PointerEvent)
  const texts = () => annotations.value.map(annotation => annotation.type === 'text' && [annotation.text, annotation.at.x])

  choice.tool = 'text'
  press(10)
  placeTypedText()
  expect(texts()).toEqual([])
  // The first call uses up the remembered place, so the second adds nothing.
  choice.text = 'Pier'
  placeTypedText()
  placeTypedText()
  expect(texts()).toEqual([['Pier', 20]])

  // Who presses again has chosen another place.
  choice.text = ''
  press(20)
  choice.text = 'Boat'
  // With text at hand this press adds it at 60 and drops the place remembered from the press at
  // 20.
  press(30)
  placeTypedText()
  expect(texts()).toEqual([['Pier', 20], ['Boat', 60]])
})
