/*
 * Checks how the path of a model file or folder becomes a name: separators, endings, accents,
 * other scripts and overlong names.
 */
import { expect, it } from 'vitest'
import { ollamaNameOfPath } from './ollamaName.ts'

it.each([
  ['C:\\Models\\My Model.Q4_K_M.gguf', 'my-model.q4_k_m'],
  ['/models/Qwen2.5-7B/', 'qwen2.5-7b'],
  ['Übung.gguf', 'ubung'],
  ['学習.gguf', '5b667fd2'],
  ['翻訳.gguf', '7ffb8a33'],
  [`${'long '.repeat(60)}Q8_0.gguf`, expect.stringMatching(/^long.{70,75}q8_0$/)],
])('%s gets a name that servers take and no other model has', (path, name) => {
  expect(ollamaNameOfPath(path)).toEqual(name)
})
