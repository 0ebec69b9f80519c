/*
 * Checks a raw catalogue against a schema and reshapes it into what local engines can download.
 * Each listed model becomes one entry with at most one format per engine, or is dropped if no
 * format is left. The ids that remain decide which members a collection keeps, so models have to
 * be converted before collections. The shipped catalogue takes the same path and gets a fixed
 * version afterwards.
 */
import type { ModelPurpose, ModelPurposes } from '#ui/data/schema/modelInfo.ts'
import { z } from 'zod'
import { localModels } from '#registries/localModels.ts'

/**
 * An unknown runtime fails the whole catalogue, whereas a missing model, repository or file passes
 * here and merely makes `formatsOf` skip that install.
 */
const install = z.discriminatedUnion('runtime', [
  z.object({ runtime: z.literal('ollama'), model: z.string().optional(), size_bytes: z.number().optional(), quantization: z.string().optional() }),
  z.object({
    runtime: z.literal('llamacpp'),
    repository: z.string().optional(),
    file: z.string().optional(),
    revision: z.string().optional(),
    projector: z.string().optional(),
    size_bytes: z.number().optional(),
    quantization: z.string().optional(),
  }),
  z.object({ runtime: z.literal('mlx'), repository: z.string().optional(), size_bytes: z.number().optional(), quantization: z.string().optional() }),
])

/**
 * One malformed model rejects everything. Capabilities are plain strings, so that a new one does
 * not break the parsing; `toLocalModel` ignores those it does not know.
 */
const catalogueInput = z.object({
  generated_at: z.string().refine(time => !Number.isNaN(Date.parse(time)), 'Not a time'),
  models: z.array(z.object({
    id: z.string().min(1),
    name: z.string().min(1),
    summary: z.string().optional(),
    avatar: z.string().optional(),
    capabilities: z.array(z.string()).default([]),
    installs: z.array(install),
    parameters: z.string().optional(),
    context: z.union([z.string(), z.number()]).optional(),
    publisher: z.string().optional(),
    tags: z.array(z.string()).default([]),
  })),
  collections: z.array(z.object({ id: z.string(), title: z.string(), description: z.string(), models: z.array(z.string()) })).default([]),
})

type InputModel = z.infer<typeof catalogueInput>['models'][number]
type Install = InputModel['installs'][number]

interface ModelFormat { id: string, storage?: string, quantization?: string }

export interface LocalModel {
  id: string
  label: string
  summary: string
  avatar?: string
  purpose: ModelPurposes
  specs: { params?: string, context?: string, publisher?: string }
  tags: string[]
  /** What each local engine downloads for the model. */
  formats: { ollama?: ModelFormat, gguf?: ModelFormat & { downloadUrl: string, projector?: string }, mlx?: ModelFormat }
}

export interface LocalModelsCatalogue {
  schema_version: 1
  version: number
  generated_at: string
  models: LocalModel[]
  collections: { id: string, title: string, description: string, models: string[] }[]
}

const PURPOSE_OF_CAPABILITY: Record<string, ModelPurpose> = {
  chat: 'text',
  code: 'coding',
  reasoning: 'thinking',
  vision: 'vision',
  tools: 'tools',
  embeddings: 'embedding',
}
const CHAT_CAPABILITIES = ['chat', 'code', 'reasoning', 'vision', 'tools']

/**
 * Units are decimal: 2,500,000,000 bytes give "2.5 GB" and 350,000,000 give "350 MB". Anything
 * that would round to zero is shown as "1 MB".
 */
const formatSize = (bytes: number) => bytes >= 1e9 ? `${(bytes / 1e9).toFixed(1)} GB` : `${Math.max(1, Math.round(bytes / 1e6))} MB`

/**
 * A missing or zero size leaves the key out altogether, so `formatsOf` can fill it in from another
 * engine.
 */
const detailsOf = ({ size_bytes: size, quantization }: Install) => ({ ...size ? { storage: formatSize(size) } : {}, ...quantization ? { quantization } : {} })

/**
 * Each part is encoded by itself, so the slashes of the repository and of folders in the file path
 * stay separators, while one inside a revision becomes `%2F`.
 */
function ggufAddress(repository: string, revision: string, file: string): string {
  return `https://huggingface.co/${[...repository.split('/'), 'resolve', revision, ...file.split('/')].map(encodeURIComponent).join('/')}`
}

/** The first install of each engine counts. */
function formatsOf(installs: Install[], isEmbeddingOnly: boolean): LocalModel['formats'] {
  const formats: LocalModel['formats'] = {}
  for (const install of installs) {
    const details = detailsOf(install)
    if (install.runtime === 'ollama' && install.model) {
      // `??=` keeps the first usable install. An incomplete one does not reach this line, so a
      // later complete one can still count.
      formats.ollama ??= { id: install.model, ...details }
    }
    else if (install.runtime === 'llamacpp' && install.file && install.repository) {
      const { repository, file, revision = 'main', projector } = install
      formats.gguf ??= { id: `${repository}/${file}`, downloadUrl: ggufAddress(repository, revision, file), ...projector ? { projector } : {}, ...details }
    }
    // MLX runs no embedding models.
    else if (install.runtime === 'mlx' && install.repository && !isEmbeddingOnly) {
      formats.mlx ??= { id: install.repository, ...details }
    }
  }
  // The same model is of about the same size for each engine.
  const storage = [formats.gguf, formats.ollama, formats.mlx].find(format => format?.storage)?.storage
  // Fills gaps only: with 2.5 GB known for GGUF and nothing for Ollama, Ollama shows 2.5 GB too,
  // while a size of its own is kept.
  if (storage)
    Object.values(formats).forEach(format => format.storage ??= storage)
  return formats
}

/**
 * Returns a list of one or none, so that `flatMap` drops a model without any format.
 */
function toLocalModel({ id, name, summary, avatar, capabilities, installs, parameters, context, publisher, tags }: InputModel): LocalModel[] {
  // A model that both chats and embeds counts as a chat model: it keeps its MLX format and is
  // marked as streaming.
  const isChat = capabilities.some(capability => CHAT_CAPABILITIES.includes(capability))
  const formats = formatsOf(installs, capabilities.includes('embeddings') && !isChat)
  if (Object.keys(formats).length === 0)
    return []
  const purposes = capabilities.flatMap(capability => PURPOSE_OF_CAPABILITY[capability] ?? [])
  return [{
    id,
    label: name,
    summary: summary || name,
    ...avatar ? { avatar } : {},
    purpose: { ...Object.fromEntries(purposes.map(purpose => [purpose, true])), ...isChat ? { streaming: true } : {} },
    specs: { ...parameters ? { params: parameters } : {}, ...context ? { context: String(context) } : {}, ...publisher ? { publisher } : {} },
    tags,
    formats,
  }]
}

/** Reads a catalogue as its server writes it. What no engine can run is left out. */
export function parseLocalModelsCatalogue(input: unknown): LocalModelsCatalogue {
  // Throws if the input does not fit the schema; callers get no partial catalogue.
  const { generated_at: generatedAt, models: listed, collections } = catalogueInput.parse(input)
  // The version is this time in milliseconds, so a later catalogue has a higher number. The text
  // form is normalized to UTC.
  const time = new Date(generatedAt)
  const models = listed.flatMap(toLocalModel)
  // Holds only models that were kept, so no collection can point to a dropped or unlisted one.
  const known = new Set(models.map(({ id }) => id))
  return {
    schema_version: 1,
    version: time.getTime(),
    generated_at: time.toISOString(),
    models,
    collections: collections
      .map(collection => ({ ...collection, models: collection.models.filter(id => known.has(id)) }))
      .filter(collection => collection.models.length > 0),
  }
}

/** The catalogue that the program brings along; any fetched one is newer. */
export function shippedLocalModelsCatalogue(): LocalModelsCatalogue {
  // The two fixed fields must follow the spread to replace the parsed ones. Version 1 is lower
  // than the millisecond time of any present-day catalogue.
  return {
    ...parseLocalModelsCatalogue(localModels),
    version: 1,
    generated_at: localModels.generated_at,
  }
}
