import type { RepositoryFile } from './modelRepository.ts'
import { basename, posix } from 'node:path'
import { parseModelRef } from '#shared/engines/modelReference.ts'
import { partsOfModel } from './modelParts.ts'
import { isPathWithin } from './modelRepository.ts'

const ALLOWED_FILENAMES = ['LICENSE', '.gitattributes', 'merges.txt', 'tokenizer.model', 'tokenizer.json', 'config.json', 'generation_config.json']
const ALLOWED_EXTENSIONS = ['.gguf', '.ggml', '.safetensors', '.json', '.txt', '.model', '.tiktoken', '.vocab', '.jinja', '.bin', '.pt', '.params']

/** What a model needs to run; the rest of its repository stays away. */
export function isAllowedFile(path: string): boolean {
  return ALLOWED_FILENAMES.includes(basename(path)) || ALLOWED_EXTENSIONS.some(extension => path.toLowerCase().endsWith(extension))
}

/** Weights in the other form stay away. */
const OTHER_WEIGHTS = { gguf: /\.safetensors(?:\.index\.json)?$/, safetensors: /\.gg(?:uf|ml)$/ }

export interface ModelChoice {
  /** A repository or one file of it, as `parseModelRef` reads it. */
  reference: string
  /** Repositories may hold a model in both formats; an engine reads one of them. */
  format: 'gguf' | 'safetensors'
  /** The file that lets a single model file see pictures; without one the repository's first is taken. */
  projector?: string
}

export function checkChoice({ reference, projector }: ModelChoice): void {
  const { repoId, revision } = parseModelRef(reference)
  if (!/^[\w.-]+(?:\/[\w.-]+)?$/.test(repoId) || !isPathWithin(repoId))
    throw new Error(`"${repoId}" is no name of a model`)
  if (revision !== undefined && (!/^[\w.-]+$/.test(revision) || !isPathWithin(revision)))
    throw new Error('Model revision must be a branch, tag, or commit identifier')
  if (projector !== undefined && (/[:%?#]/.test(projector) || !isPathWithin(projector) || !/\.gg(?:uf|ml)$/i.test(projector)))
    throw new Error('Projector must be a repository-relative GGUF or GGML path')
}

/** `place` is the file's path within the snapshot. */
export type ChosenFile = RepositoryFile & { place: string }

export function selectFiles(listed: RepositoryFile[], { reference, format, projector }: ModelChoice): ChosenFile[] {
  const { repoId, specificFile } = parseModelRef(reference)
  const allowed = listed.filter(({ path }) => isAllowedFile(path) && !OTHER_WEIGHTS[format].test(path)).map(file => ({ ...file, place: file.path }))
  if (specificFile === undefined)
    return allowed

  const isProjector = ({ path }: RepositoryFile) => /\.gg(?:uf|ml)$/.test(path) && (path === projector || /mmproj/i.test(basename(path)))
  const model = partsOfModel(specificFile).map((path) => {
    const part = allowed.find(file => file.path === path && !isProjector(file))
    if (!part)
      throw new Error(`Model file ${path} was not found in ${repoId}`)
    return part
  })
  const candidates = allowed.filter(isProjector)
  const chosen = projector === undefined
    ? candidates.find(({ path }) => path.toLowerCase().includes('f16')) ?? candidates[0]
    : candidates.find(({ path }) => path === projector)
  if (projector !== undefined && !chosen)
    throw new Error(`Projector ${projector} was not found in ${repoId}`)
  // The engine looks for the projector beside the model, wherever the repository keeps it.
  return chosen ? [...model, { ...chosen, place: posix.join(posix.dirname(specificFile), basename(chosen.path)) }] : model
}
