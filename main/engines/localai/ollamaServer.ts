import type { Blob } from 'node:buffer'
import type { OllamaPullProgress } from '#shared/engines/localAI.ts'
import { openAsBlob } from 'node:fs'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { answersWell } from '../process/answersWell.ts'
import { whenOffline } from '../whenOffline.ts'

const HEALTH_TIMEOUT_MS = 2000

export interface OllamaAddress {
  baseURL: string
  /** For a server behind a login. */
  token?: string
}

interface FollowOptions { signal?: AbortSignal, onProgress?: (progress: OllamaPullProgress) => void }

/** What the program asks an Ollama server for, on this machine or elsewhere. */
export function ollamaServer({ baseURL, token }: OllamaAddress) {
  /** The client's own words for a lost line say nothing to a reader. */
  const readably = <T>(work: Promise<T>, advice = 'What has arrived stays, and the next try goes on from there'): Promise<T> => work.catch((error) => {
    throw whenOffline(error, 'The Ollama server', advice) ?? error
  })
  const SENT_ANEW = 'Try again once it answers'
  const ask = (path: string, init: Parameters<typeof outsideFetch>[1]) => outsideFetch(`${baseURL.replace(/\/+$/, '')}${path}`, {
    ...init,
    headers: { ...typeof init?.body === 'string' && { 'content-type': 'application/json' }, ...token && { authorization: `Bearer ${token}` } },
  })

  /** Returns whether the server has done its work. Only the last line says so: an answer that began well may end with an error. */
  async function follow(path: string, request: object, { signal, onProgress }: FollowOptions): Promise<boolean> {
    const response = await ask(path, { method: 'POST', body: JSON.stringify(request), signal })
    if (!response.ok)
      throw new Error(errorIn(await response.text()) ?? `${path} failed with status ${response.status}`)
    let isDone = false
    for await (const line of linesOf(response.body!)) {
      const problem = errorIn(line)
      if (problem)
        throw new Error(problem)
      const progress = readProgress(line)
      isDone = progress.status === 'success'
      onProgress?.(progress)
    }
    return isDone
  }

  return {
    isHealthy: () => answersWell(`${baseURL}/api/version`, HEALTH_TIMEOUT_MS),

    /** Fetches a model from Ollama's library. Ends only when the whole model is there, and fails otherwise. */
    async pull(model: string, options: FollowOptions): Promise<void> {
      if (!await readably(follow('/api/pull', { model }, options)))
        throw new Error('Model download did not complete successfully.')
    },

    /** Sends a file, unless the server has it. */
    async upload(filePath: string, digest: string, signal?: AbortSignal): Promise<void> {
      const path = `/api/blobs/${digest}`
      const known = await readably(ask(path, { method: 'HEAD', signal }), SENT_ANEW)
      if (known.ok)
        return
      const response = await readably(
        ask(path, { method: 'POST', body: await openAsBlob(filePath, { type: 'application/octet-stream' }) as Blob, signal }),
        SENT_ANEW,
      )
      const reason = errorIn(await response.text())
      if (!response.ok)
        throw new Error([`Upload failed with status ${response.status}`, reason].filter(Boolean).join(': '))
    },

    /** Makes a model of files that the server has, named by their digests, or of another model with something changed. */
    async create(model: string, content: { files: Record<string, string> } | { from: string, template: string }, signal?: AbortSignal): Promise<void> {
      if (!await readably(follow('/api/create', { model, ...content }, { signal }), SENT_ANEW))
        throw new Error('The model could not be created')
    },

    async readTemplate(model: string): Promise<string | undefined> {
      const response = await readably(ask('/api/show', { method: 'POST', body: JSON.stringify({ model }) }), SENT_ANEW)
      const text = await response.text()
      if (!response.ok)
        throw new Error(errorIn(text) ?? `The model could not be read: status ${response.status}`)
      return JSON.parse(text).template
    },
  }
}

function readProgress(line: string): OllamaPullProgress {
  try {
    return JSON.parse(line)
  }
  catch (cause) {
    throw new Error('The server gave an answer that cannot be read', { cause })
  }
}

function errorIn(text: string): string | undefined {
  try {
    return JSON.parse(text).error
  }
  catch {
    return undefined
  }
}

async function* linesOf(body: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let rest = ''
  for await (const bytes of body) {
    const lines = (rest + decoder.decode(bytes, { stream: true })).split('\n')
    rest = lines.pop()!
    yield* lines.filter(line => line.trim())
  }
  if (rest.trim())
    yield rest
}
