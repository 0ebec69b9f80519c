/*
 * Each icon value must come back as exactly an image, an icon name or nothing: spaces are trimmed,
 * blank text and non-strings give an empty object, unknown endings count as names.
 */
import { expect, it } from 'vitest'
import { readModelIcon } from './readModelIcon.ts'

it.each([
  ['qwen.png', { iconName: 'IconQwen' }],
  ['own.png', { image: '/models-icons/own.png' }],
  [' /logos/own.PNG ', { image: '/logos/own.PNG' }],
  ['https://lab.example/logo', { image: 'https://lab.example/logo' }],
  ['data:image/png;base64,AA', { image: 'data:image/png;base64,AA' }],
  ['drawing.bmp', { iconName: 'drawing.bmp' }],
  ['tabler:brain', { iconName: 'tabler:brain' }],
  ['  ', {}],
  [42, {}],
])('reads the icon value %j', (icon, expected) => {
  expect(readModelIcon(icon)).toEqual(expected)
})
