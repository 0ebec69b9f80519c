import { parseModelRef } from './modelReference.ts'

/** What an Ollama server calls a model that comes from the public hub. Names may have few characters. */
export function ollamaNameOf(reference: string): string {
  const { repoId, specificFile = repoId } = parseModelRef(reference)
  return specificFile.split('/').at(-1)!.replace(/\.gguf$/i, '').replace(/[^\w.-]/g, '-')
}

/** A name without a tag means its latest one. */
export const withTag = (name: string): string => (name.split('/').at(-1)!.includes(':') ? name : `${name}:latest`).toLowerCase()

/** What it calls a model that the user has as a file or folder. */
export const ollamaNameOfPath = (path: string): string => (path.split(/[\\/]/).findLast(part => part) ?? 'model').toLowerCase().replace(/\.[^.]*$/, '').replace(/[^\w.-]/g, '-') || 'model'
