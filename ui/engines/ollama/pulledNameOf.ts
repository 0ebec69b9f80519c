import { parseModelRef } from '#shared/engines/modelReference.ts'
import { isHubFile } from './isHubFile.ts'

/** By what name a server fetches a model itself, and lists it then: also files of the public hub, if they are named like this. */
export function pulledNameOf(reference: string): string {
  const { repoId, specificFile } = parseModelRef(reference)
  return isHubFile(reference) ? `hf.co/${repoId}:${specificFile}` : reference
}
