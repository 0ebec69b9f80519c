import type { LocalEngine } from '../../localEngine.ts'
import { z } from 'zod'
import { addressOf } from '#shared/addresses.ts'
import { parseModelRef } from '#shared/engines/modelReference.ts'
import { getDesktopFetch } from '#ui/core/network/desktopFetch.ts'
import { DEFAULT_TIMEOUT_MS } from '#ui/core/network/timeouts.ts'

const MAX_RESULTS = 50

const searchAnswer = z.object({
  /** "owner/name". */
  id: z.string(),
  downloads: z.number().default(0),
  likes: z.number().default(0),
  /** Unless false, only users who have accepted its terms get the model. */
  gated: z.union([z.boolean(), z.string()]).optional(),
}).array()

type HubFormat = LocalEngine['hubFormat']

export interface PublicModel extends Omit<z.infer<typeof searchAnswer>[number], 'gated'> {
  format: HubFormat | 'ollama'
  /** Only models of Ollama's library have a description, and tags in place of files. */
  description?: string
  tags?: string[]
}

/** A model of a repository as the engine loads it. Large ones lie in several files and are named by the first. */
export interface PublicModelFile {
  path: string
  /** How far its weights are rounded, else the file's name. */
  label: string
  size: number
  parts: { path: string, size: number }[]
}

async function ask(path: string): Promise<Response> {
  const response = await (getDesktopFetch() ?? fetch)(`${addressOf('modelHub')}/${path}`, { signal: AbortSignal.timeout(DEFAULT_TIMEOUT_MS) })
  if (!response.ok)
    throw new Error(`The model hub answered with status ${response.status}`)
  return response
}

export const repositoryAddress = (id: string): string => `${addressOf('modelHub')}/${id}`

/** "owner/name" and pasted addresses look for that repository, all else for words in the names. */
function readQuery(query: string): { search: string, author?: string } {
  const [, author, name] = /^([\w.-]+)\/([\w.-]+)(?:\/|$)/.exec(parseModelRef(query).repoId) ?? []
  return author && name ? { search: name, author } : { search: query }
}

/** Converts models for Apple's chips. No engine here reads what most others have in the same format. */
const MLX_AUTHOR = 'mlx-community'

async function searchIn(format: HubFormat, query: string): Promise<PublicModel[]> {
  const search = format === 'mlx' ? { filter: 'safetensors', author: MLX_AUTHOR, ...readQuery(query) } : { filter: 'gguf', ...readQuery(query) }
  const parameters = new URLSearchParams({ ...search, sort: 'downloads', direction: '-1', limit: String(MAX_RESULTS) })
  for (const field of ['downloads', 'likes', 'gated'])
    parameters.append('expand', field)
  const found = searchAnswer.parse(await (await ask(`api/models?${parameters}`)).json())
  return found.filter(({ gated }) => String(gated) === 'false').map(model => ({ ...model, format }))
}

/** Public repositories with models in these forms, the most used first. One that has both is listed with files to choose from. */
export async function searchPublicModels(query: string, formats: HubFormat[] = ['gguf']): Promise<PublicModel[]> {
  const found = (await Promise.all(formats.toSorted().map(format => searchIn(format, query)))).flat()
  return [...new Map(found.toReversed().map(model => [model.id, model])).values()].toReversed().sort((a, b) => b.downloads - a.downloads)
}

const filesAnswer = z.object({ type: z.string(), path: z.string(), size: z.number().default(0) }).array()

const PART = /-(\d{5})-of-\d{5}(?=\.gguf$)/i
/** Files that help a model, or were used to make it. */
const NO_MODEL = /mmproj|imatrix/i
const QUANTIZATION = /(?:^|[-._])((?:UD-)?(?:I?Q\d|TQ\d|BF16|FP?16|FP?32|MXFP4)\w*)$/i

function labelOf(path: string): string {
  const name = path.split('/').at(-1)!.replace(PART, '').replace(/\.gguf$/i, '')
  return QUANTIZATION.exec(name)?.[1]?.toUpperCase() ?? name
}

/** What can be installed of a repository, the smallest first. */
export async function listModelFiles(id: string): Promise<PublicModelFile[]> {
  const files = filesAnswer.parse(await (await ask(`api/models/${id}/tree/main?recursive=true`)).json())
  const models = new Map<string, PublicModelFile>()
  for (const { type, path, size } of files.sort((a, b) => a.path < b.path ? -1 : 1)) {
    if (type !== 'file' || !/\.gguf$/i.test(path) || NO_MODEL.test(path.split('/').at(-1)!))
      continue
    const whole = path.replace(PART, '')
    const first = models.get(whole)
    models.set(whole, { path: first?.path ?? path, label: labelOf(path), size: (first?.size ?? 0) + size, parts: [...first?.parts ?? [], { path, size }] })
  }
  return [...models.values()].sort((a, b) => a.size - b.size)
}

/** For engines that read whole repositories: there is only one thing to choose. */
export async function listWholeModel(id: string): Promise<PublicModelFile[]> {
  const files = filesAnswer.parse(await (await ask(`api/models/${id}/tree/main?recursive=true`)).json())
  const parts = files.filter(({ path }) => path.endsWith('.safetensors')).map(({ path, size }) => ({ path, size }))
  return parts.length > 0 ? [{ path: '', label: /\d-?bit/i.exec(id)?.[0] ?? 'MLX', size: parts.reduce((sum, { size }) => sum + size, 0), parts }] : []
}

/** Finds code, which stays as it is, and the addresses of pictures and links. */
const ADDRESSES = /```[\s\S]*?```|`[^`\n]*`|(?:(!\[[^\]\n]*\]\(<?|<img\s[^>]*?src=")|(\]\(<?|<a\s[^>]*?href="))([^\s<)>"]+)/g

/** Completes addresses that are paths within the repository. */
function withWholeAddresses(card: string, id: string): string {
  return card.replace(
    ADDRESSES,
    (found: string, picture?: string, link?: string, address?: string) =>
      address === undefined || /^(?:#|\/\/|[a-z][a-z\d+.-]*:)/i.test(address)
        ? found
        : `${picture ?? link}${new URL(address, `${repositoryAddress(id)}/${picture ? 'resolve' : 'blob'}/main/`).href}`,
  )
}

/** What its authors say of a model, without the facts for machines at the start; empty where they say nothing. */
export async function readModelCard(id: string): Promise<string> {
  const text = await ask(`${id}/resolve/main/README.md`).then(response => response.text(), () => '')
  return withWholeAddresses(text.replace(/^---\r?\n[\s\S]*?\r?\n---(?:\r?\n|$)/, '').trim(), id)
}
