/** A public repository of model files, or one file of it. */
export interface ModelReference { repoId: string, specificFile?: string, revision?: string }

const HUB_ADDRESS = /^(?:https?:\/\/[^/]+|hf\.co|huggingface\.co)\//i

/** Reads "owner/name", "owner/name:file", "owner/name/file" and addresses, whichever host they name: this program has its own. */
export function parseModelRef(reference: string): ModelReference {
  const text = reference.trim().replace(HUB_ADDRESS, '').replace(/[?#].*$/s, '').trim()
  const colon = text.indexOf(':')
  if (colon >= 0)
    return { repoId: text.slice(0, colon), ...text.slice(colon + 1) && { specificFile: text.slice(colon + 1) } }
  const address = /^([^/]+\/[^/]+)\/resolve\/([^/]+)\/(.+)$/.exec(text)
  if (address)
    return { repoId: address[1]!, specificFile: decodePath(address[3]!), revision: decodePath(address[2]!) }
  const [owner, name, ...rest] = text.split('/')
  const file = rest.join('/')
  return file.includes('.') ? { repoId: `${owner}/${name}`, specificFile: file } : { repoId: text }
}

/** File names are escaped in addresses. A name with an invalid escape stays as it is. */
function decodePath(path: string): string {
  try {
    return decodeURIComponent(path)
  }
  catch {
    return path
  }
}

/** The repository alone, by which running downloads are known. */
export const normalizeModelId = (reference: string): string => parseModelRef(reference).repoId
