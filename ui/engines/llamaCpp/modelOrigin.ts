import type { LocalModel } from '#ui/models/localCatalogue/localModelsCatalogue.ts'
import { parseModelRef } from '#shared/engines/modelReference.ts'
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
  return id.includes(`/models--${repository.replaceAll('/', '--')}/`) || id.includes(`/${repository}/`) || (file !== '' && id.endsWith(`/${repository.split('/')[0]}${file}`))
}

/** What the catalogue says of a model file. */
export function findCatalogueModel(installedId: string): LocalModel | undefined {
  return useLocalModelsCatalogueStore().catalog.models.find(({ formats: { gguf } }) => gguf && isFileOf(gguf.downloadUrl, installedId))
}
