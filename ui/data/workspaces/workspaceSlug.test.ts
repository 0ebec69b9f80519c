/*
 * Checks slugify with accents, path characters, Cyrillic letters, a device name and an underscore
 * that must stay.
 */
import { expect, it } from 'vitest'
import { slugify } from './workspaceSlug.ts'

it.each([
  ['Café & Co', 'cafe-co'],
  ['../etc', 'etc'],
  ['Работа', 'workspace'],
  ['CON', 'workspace-con'],
  ['snake_case', 'snake_case'],
])('names the folder of "%s" so that every system can keep it', (name, slug) => {
  expect(slugify(name)).toBe(slug)
})
