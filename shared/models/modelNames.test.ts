import { expect, it } from 'vitest'
import { parseHuggingFaceModelRef } from './huggingFacePaths.ts'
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

it.each([
  ['/cache/models--org--name--v2/snapshots/abc/q4/model.gguf', 'org/name--v2', 'q4/model.gguf'],
  ['C:\\cache\\models--org--name\\snapshots\\abc\\model.gguf', 'org/name', 'model.gguf'],
  ['/cache/models--org--name/snapshots/abc', 'cache/models--org--name', undefined],
  ['https://huggingface.co/owner/repo/resolve/main/sub/model.gguf?download=true', 'owner/repo', 'sub/model.gguf'],
  ['owner/repo/resolve/main', 'owner/repo', undefined],
  ['owner/repo/sub/model.gguf', 'owner/repo', 'sub/model.gguf'],
  ['owner', undefined, undefined],
])('reads the model reference %s', (reference, repoId, filePath) => {
  const model = parseHuggingFaceModelRef(reference)
  expect([model?.repoId, model?.filePath]).toEqual([repoId, filePath])
})
