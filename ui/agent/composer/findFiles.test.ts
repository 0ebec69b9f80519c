/*
 * Checks that a query finds a file whose name is stored in decomposed Unicode form, whatever the
 * case.
 */
import { expect, it } from 'vitest'
import { findFiles } from './findFiles.ts'

it('finds a file however its letters are stored', () => {
  const relativePath = 'Übersicht.md'.normalize('NFD')
  const file = { fileName: relativePath, relativePath, fullPath: `/${relativePath}` }
  expect(findFiles([file], 'übers', false)).toEqual([file])
})
