import { parseModelRef } from './modelReference.ts'

const LONGEST_NAME = 80

/** Servers take few characters and refuse a name that begins with a mark. Letters of other scripts become numbers, so that no two names are the same. */
function plainNameOf(text: string): string {
  const letters = text.normalize('NFKD').replace(/\p{M}/gu, '').replace(/[^\p{Script=Latin}\p{Script=Common}]/gu, letter => letter.codePointAt(0)!.toString(16))
  return letters.replace(/[^\w.-]/g, '-').slice(-LONGEST_NAME).replace(/^[.-]+/, '') || 'model'
}

/** What an Ollama server calls a model that comes from the public hub. */
export function ollamaNameOf(reference: string): string {
  const { repoId, specificFile = repoId } = parseModelRef(reference)
  return plainNameOf(specificFile.split('/').at(-1)!.replace(/\.gguf$/i, ''))
}

/** A name without a tag means its latest one. */
export const withTag = (name: string): string => (name.split('/').at(-1)!.includes(':') ? name : `${name}:latest`).toLowerCase()

/** What an Ollama server calls a model that the user has as a file or folder. Most folders have a version in their name, whose last number tells them apart. */
export function ollamaNameOfPath(path: string): string {
  return plainNameOf((path.split(/[\\/]/).findLast(part => part) ?? '').toLowerCase().replace(/\.(?:gguf|safetensors)$/, ''))
}
