import type { GGUFModelMetadata } from '#shared/engines/llamaCpp.ts'
import type { ModelFile } from './installedModels.ts'
import { isEmbeddingArchitecture } from './ggufMetadata.ts'

const DEFAULT_CONTEXT = 8192
/** Most models that embed read a text at once or not at all; the server's own limit is 512 words, which some languages reach on half a page. */
const EMBEDDED_AT_ONCE = 2048
/** Earlier conversations that the server need not read again. By default it would keep 8 GB of them. */
const KEPT_CONVERSATIONS_MIB = 2048

export interface ServedModel extends ModelFile {
  /** Only for models that embed texts, which are loaded in another way. */
  embedding?: Pick<GGUFModelMetadata, 'architecture' | 'poolingType'>
  contextSize?: number
}

/** How the server loads a model. The file's form knows no way to escape anything. */
export function presetSection({ id, path, mmprojPath, chatTemplatePath, embedding, contextSize = DEFAULT_CONTEXT }: ServedModel): string {
  const lines = [`[${id}]`, `model = ${path}`]
  if (mmprojPath)
    lines.push(`mmproj = ${mmprojPath}`)
  if (contextSize !== DEFAULT_CONTEXT)
    lines.push(`c = ${contextSize}`)
  if (embedding) {
    const pooling = poolingOf(embedding)
    lines.push('jinja = false', 'np = 1', 'embedding = true', `pooling = ${pooling}`)
    if (embedding.architecture === 'llama-embed')
      lines.push(`b = ${contextSize}`, `ub = ${contextSize}`)
    else if (pooling !== 'last')
      lines.push(`ub = ${EMBEDDED_AT_ONCE}`)
  }
  else if (chatTemplatePath) {
    lines.push(`chat-template-file = ${chatTemplatePath}`)
  }
  return lines.join('\n')
}

/** Without pooling the server has a vector for each word and none for the text. In models that were made for chats the last word stands for the whole text. */
function poolingOf({ architecture, poolingType }: NonNullable<ServedModel['embedding']>): string {
  if (architecture === 'llama-embed' && poolingType === 'none')
    return 'mean'
  return poolingType ?? (isEmbeddingArchitecture(architecture) ? 'mean' : 'last')
}

export function presetText(sections: string[], parallelSequences: number): string {
  const forAll = `[*]\nc = ${DEFAULT_CONTEXT}\nnp = ${parallelSequences}\njinja = true\ncache-ram = ${KEPT_CONVERSATIONS_MIB}`
  return ['version = 1', forAll, ...sections].join('\n\n')
}

/** Some names make the server end at once, and others it would change. */
export const hasServableName = ({ id }: Pick<ModelFile, 'id'>): boolean => !/[\]:\r\n]/.test(id) && id === id.trim()
