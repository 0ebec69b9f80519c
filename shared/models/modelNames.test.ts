/*
 * Checks the names shown for bare ids, for names with blanks or remarks, and for a file in the
 * download cache.
 */
import { expect, it } from 'vitest'
import { prettifyModelName } from './prettifyModelName.ts'

it.each([
  ['gpt-5.1-codex-max', 'GPT-5.1-Codex-Max'],
  ['claude_sonnet/4', 'Claude-Sonnet-4'],
  ['o3', 'O3'],
  ['qwen3 coder (recommended)', 'qwen3 coder'],
  ['GPT MAX (Preview)', 'GPT Max (Preview)'],
  ['hub/models--acme--tiny/snapshots/c0ffee/Tiny-Q4_K_M-00001-of-00002.gguf', 'Tiny-Q4_K_M'],
])('shows %s as %s', (id, name) => {
  expect(prettifyModelName(id)).toBe(name)
})
