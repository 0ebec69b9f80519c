/*
 * Runs the settings search over the real entries of two rooms and checks which hit comes first.
 * The cases cover word order, a typing error, names of values and whole pages.
 */
import { afterAll, expect, it } from 'vitest'
import { openRoomForTest } from '#ui/core/room.ts'
import { searchItems } from '#ui/kit/studio/searchItems.ts'
import { models } from '#ui/models/room.ts'
import { shell } from '../room.ts'
import { settingsSearchItems } from './settingsSections.ts'

/**
 * Opened before the tests, because the sections come from what rooms add.
 */
const closeRooms = [models, shell].map(openRoomForTest)
afterAll(() => closeRooms.forEach(close => close()))

it.each([
  ['dark', 'Color preference'],
  ['dark mode', 'Color preference'],
  ['light mode', 'Color preference'],
  ['password', 'Workspace lock'],
  ['default model', 'Default model'],
  ['font size', 'Font size'],
  ['size font', 'Font size'],
  ['timestamps', 'Show message timestamps'],
  ['api key', 'Model providers'],
  ['mermaid', 'Rendering modules'],
  ['lnguage', 'Language'],
  ['mini map', 'Mini Map'],
  ['appearance', 'Appearance'],
  ['usage', 'Usage'],
  ['prices', 'Usage'],
  ['weather', undefined],
])('finds for "%s" first: %s', (query, title) => {
  // Without a hit there is no first item, so the label is undefined, as "weather" expects.
  expect(searchItems(settingsSearchItems(), query)[0]?.label).toBe(title)
})
