// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { refuseStrayFiles } from './strayFiles.ts'

it('refuses files where nobody takes them, but leaves a text field the address of a picture', () => {
  refuseStrayFiles()
  document.body.innerHTML = '<p></p><textarea></textarea><input type="file"><div></div>'
  // Stands for a place that takes files: its handler runs before the one on the window, which then
  // finds the event already prevented.
  document.querySelector('div')!.addEventListener('drop', event => event.preventDefault())
  const dropOnEach = (...types: string[]) => [...document.body.children].map((element) => {
    const dataTransfer = { types, dropEffect: 'copy' }
    // The event must be cancelable, or `preventDefault` would leave no mark. An untouched
    // `dropEffect` stays "copy", a refused one reads "none".
    element.dispatchEvent(Object.assign(new Event('drop', { bubbles: true, cancelable: true }), { dataTransfer }))
    return dataTransfer.dropEffect
  })
  expect(dropOnEach('Files')).toEqual(['none', 'none', 'copy', 'copy'])
  expect(dropOnEach('text/uri-list', 'Files')).toEqual(['none', 'copy', 'copy', 'copy'])
  expect(dropOnEach('text/plain')).toEqual(['copy', 'copy', 'copy', 'copy'])
})
