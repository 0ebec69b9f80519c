import { z } from 'zod'

export type ArtifactType = 'knowledgeStack' | 'toolset' | 'tool' | 'liveContext'

/** One thing that a team shares. */
export interface ArtifactIdentity {
  teamId: string
  artifactType: ArtifactType
  /** A folder's items are shared one by one, and name it. */
  scope: 'single' | 'folder'
  folderId?: string
  itemId?: string
}

export interface ArtifactPresignRequest {
  operation: 'upload' | 'download'
  items: { identity: ArtifactIdentity, name: string, size?: number, contentType?: string }[]
}

export interface ArtifactListQuery {
  teamId: string
  artifactType?: ArtifactType
  scope?: ArtifactIdentity['scope']
  folderId?: string
  limit?: number
  cursor?: string
  show?: string
}

const texts = z.record(z.string(), z.string())
const presignAnswer = z.object({
  items: z.array(z.object({
    presigned: z.object({ url: z.string(), method: z.string(), fields: texts.nullish(), headers: texts.nullish(), objectKey: z.string() }),
    record: z.object({ id: z.string() }).nullish(),
    request: z.object({ identity: z.object({ itemId: z.string().nullish() }) }).nullish(),
  })),
})

export type PresignAnswerItem = z.infer<typeof presignAnswer>['items'][number]
/** Where the storage takes or gives the bytes of one item, for a while and without a login. */
export type PresignedTarget = PresignAnswerItem['presigned']

export interface ArtifactUploadProgress {
  objectKey: string
  bytesSent: number
  totalBytes: number
  /** Unknown for an empty item, and where the transfer cannot tell. */
  percent?: number
}

export const percentOf = (bytes: number, total: number): number | undefined => total > 0 ? Math.round(bytes / total * 100) : undefined

interface ApiRequest { method?: string, headers?: Record<string, string>, body?: string, signal: AbortSignal }
interface ApiAnswer { ok: boolean, status: number, statusText: string, json: () => Promise<unknown> }

interface ArtifactsApiClientOptions {
  baseURL: string
  headers?: Record<string, string>
  /** How this process reaches the outside. */
  fetch?: (address: string, request: ApiRequest) => Promise<ApiAnswer>
}

const TIME_LIMIT_MS = 30_000

/** The account service's records of what teams share. The bytes themselves go to its storage. */
export class ArtifactsApiClient {
  readonly #options: ArtifactsApiClientOptions

  constructor(options: ArtifactsApiClientOptions) {
    this.#options = options
  }

  async #ask(work: string, path: string, { method, body }: { method?: string, body?: unknown } = {}): Promise<ApiAnswer> {
    const { baseURL, headers, fetch = globalThis.fetch } = this.#options
    const answer = await fetch(`${baseURL.replace(/\/$/, '')}${path}`, {
      method,
      headers: { ...body !== undefined && { 'Content-Type': 'application/json' }, ...headers },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
    })
    if (!answer.ok)
      throw new Error(`${work} failed: ${answer.status} ${answer.statusText}`)
    return answer
  }

  async presign(request: ArtifactPresignRequest): Promise<z.infer<typeof presignAnswer>> {
    const answer = await this.#ask('Presign', '/artifact/presign', { method: 'POST', body: request })
    return presignAnswer.parse(await answer.json())
  }

  async list(query: ArtifactListQuery): Promise<unknown> {
    const given = Object.entries(query).flatMap(([name, value]) => value ? [[name, String(value)]] : [])
    return (await this.#ask('List', `/artifact/list?${new URLSearchParams(given)}`)).json()
  }

  async deleteById(id: string): Promise<void> {
    await this.#ask('Delete', `/artifact/${encodeURIComponent(id)}`, { method: 'DELETE' })
  }

  /** Tells the service that the whole item has been uploaded. */
  async finalizeRecord(recordId: string): Promise<void> {
    await this.#ask('Finalize', '/artifact/finalize', { method: 'POST', body: { recordId } })
  }
}
