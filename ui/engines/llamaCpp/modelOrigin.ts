import type { ModelPurposes } from '#ui/data/schema/modelInfo.ts'
import type { LocalModel } from '#ui/models/localCatalogue/localModelsCatalogue.ts'
import { parseModelRef } from '#shared/engines/modelReference.ts'
import { nameOfModelFile } from '#shared/models/nameOfModelFile.ts'
import { useLocalModelsCatalogueStore } from '../localModels/catalogue/localModelsCatalogueStore.ts'

/**
 * Whether a model file of this machine is the one that a reference names, by its id: downloads lie in a folder
 * for each repository, other files under their owner's name. Without a file any one of the repository fits.
 */
export function isFileOf(reference: string, installedId: string): boolean {
  const { repoId, specificFile = '' } = parseModelRef(reference)
  const id = `/${installedId.toLowerCase()}`
  const repository = repoId.toLowerCase()
  const file = specificFile && `/${specificFile.toLowerCase()}`
  if (!repository || !id.endsWith(file))
    return false
  return id.includes(`/models--${repository.replaceAll('/', '--')}/`) || id.includes(`/${repository}/`)
    || (file !== '' && id.endsWith(`/${repository.split('/')[0]}${file}`))
}

export function modelLabelOf(reference: string): string {
  const { repoId, specificFile = repoId } = parseModelRef(reference)
  return nameOfModelFile(specificFile)
}

/** What the catalogue says of a model file. */
function findCatalogueModel(installedId: string): LocalModel | undefined {
  return useLocalModelsCatalogueStore().catalog.models.find(({ formats: { gguf } }) => gguf && isFileOf(gguf.downloadUrl, installedId))
}

/** The model's name as long as the user gives it no other. */
export const installedLabelOf = (installedId: string): string => findCatalogueModel(installedId)?.label ?? nameOfModelFile(installedId)

export function installedPurposeOf(installedId: string, isEmbedding?: boolean): ModelPurposes {
  return isEmbedding ? { embedding: true } : findCatalogueModel(installedId)?.purpose ?? { text: true, streaming: true }
}
