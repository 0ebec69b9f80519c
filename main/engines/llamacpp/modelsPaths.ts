import { basename, sep } from 'node:path'

export const isWeights = (path: string): boolean => /\.gg(?:uf|ml)$/i.test(path)
/** What lets a model see pictures; it lies beside it and is no model. */
export const isProjector = (path: string): boolean => isWeights(path) && /mmproj/i.test(basename(path))
export const isModelFile = (path: string): boolean => isWeights(path) && !isProjector(path)

/** A projector that was imported with a model. It belongs to this model alone, whatever else lies in the folder. */
export const ownProjectorPath = (modelPath: string): string => `${modelPath}.mmproj`

/** The user's own template for chats, in place of the model's. */
export const templatePath = (modelPath: string): string => `${modelPath}.jinja`

/** A model of the hub's cache belongs to a repository there, at one of its commits. */
export function cachedRepositoryOf(modelPath: string): { folder: string, repoId: string, commit: string } | undefined {
  const [folder, rest] = modelPath.split(`${sep}snapshots${sep}`, 2)
  const name = /^models--(.+)$/s.exec(basename(folder!))?.[1]
  return rest && name ? { folder: folder!, repoId: name.replace('--', '/'), commit: rest.split(sep)[0]! } : undefined
}
