/*
 * Checks how embedding models are fetched, verified and run, with the addresses of the program's
 * own server and the public hub both pointed at one local HTTP server. That server notes the path
 * of each request, which shows how often something was downloaded. The models are tiny and built
 * from a table of word vectors, so the expected embeddings can be worked out by hand.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { listFiles, writeZip } from '#main/shell/system/zipFiles.ts'
import { openKnowledge } from './knowledgeClient.ts'
import { tinyModelFiles, writeTinyModel } from './tinyModel.ts'

/**
 * [3, 4, 0] has length 5 and comes out as [0.6, 0.8, 0]. "ferry noon" combines [0, 0, 2] and [0,
 * 2, 0] into equal parts, which at length 1 are 0.707 each.
 */
const words = { cat: [3, 4, 0], ferry: [0, 0, 2], noon: [0, 2, 0] }

/** Stands for the program's own server and for the public hub. */
async function serve(files: Record<string, string | Uint8Array>) {
  const requests: string[] = []
  const server = createServer((request, response) => {
    const path = request.url!.split('?')[0]!
    requests.push(path)
    // Looked up anew for each request, so a test can change the files while the server runs. An
    // unknown path gives 404, or 429 if it contains "busy".
    response.statusCode = path in files ? 200 : path.includes('busy') ? 429 : 404
    response.end(files[path])
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const address = `http://127.0.0.1:${(server.address() as { port: number }).port}`
  for (const name of ['ASSETS', 'MODEL_HUB'])
    vi.stubEnv(`ZIDEZAREZI_ADDRESS_${name}`, address)
  onTestFinished(() => void vi.unstubAllEnvs())
  return requests
}

const { signal } = new AbortController()
const embed = ({ call }: ReturnType<typeof openKnowledge>, modelId: string, ...texts: string[]) => call('transformer:runTransformation', { modelId, texts })
/**
 * Three decimals hide the error of 32-bit floats, in which 0.6 is not exact.
 */
const rounded = (vectors: Float32Array[]) => vectors.map(vector => [...vector].map(number => +number.toFixed(3)))

it('fetches the program\'s models once and answers a vector of length 1 for each text', async () => {
  const folder = mkdtempSync(join(homedir(), 'bundle-'))
  writeTinyModel(join(folder, 'transformers/tiny'), words)
  writeTinyModel(join(folder, 'transformers/flat'), { cat: [0, 2] })
  await writeZip(join(folder, 'bundle.zip'), listFiles(join(folder, 'transformers'), 'transformers/', signal), signal)
  const requests = await serve({ '/app/transformers.zip': readFileSync(join(folder, 'bundle.zip')) })

  const knowledge = openKnowledge()
  // Both calls start while the model is still absent and have to share one download. The second
  // has no texts and gets an empty list.
  const [vectors, none] = await Promise.all([embed(knowledge, 'tiny', 'Cat', 'ferry noon', 'cat'), embed(knowledge, 'tiny')])
  expect(rounded(vectors)).toEqual([[0.6, 0.8, 0], [0, 0.707, 0.707], [0.6, 0.8, 0]])
  expect(none).toEqual([])
  expect(rounded(await embed(knowledge, 'flat', 'cat'))).toEqual([[0, 1]])
  expect(rounded(await embed(knowledge, 'tiny', 'cat'))).toEqual([[0.6, 0.8, 0]])
  // 65 words are more than this model takes; the call rejects and does not shorten the text.
  await expect(embed(knowledge, 'tiny', 'cat '.repeat(65))).rejects.toThrow('input is too long')
  // Five calls on two models led to one request, since the bundle holds both.
  expect(requests).toEqual(['/app/transformers.zip'])
  expect(knowledge.eventsOf('transformer:downloadProgress').at(-1)).toEqual({ modelId: 'tiny', progress: 100 })
})

it('takes the public model where its own server has none, and no damaged file', async () => {
  const files = tinyModelFiles(words)
  // Feeding the parts one after another gives the same digest as hashing them joined.
  const hashOf = (kind: string, ...parts: (string | Uint8Array)[]) => parts.reduce((hash, part) => hash.update(part), createHash(kind)).digest('hex')
  // Lists the files as the hub does: oid is Git's blob hash, SHA-1 over "blob", the size, a zero
  // byte and the content. Model files also carry a SHA-256 of the bare content under lfs.
  const tree = Object.entries(files).map(([path, content]) => ({
    type: 'file',
    path,
    size: content.length,
    oid: hashOf('sha1', `blob ${content.length}\0`, content),
    ...path.endsWith('.onnx') && { lfs: { oid: hashOf('sha256', content) } },
  }))
  const served: Record<string, Uint8Array | string> = { ...Object.fromEntries(Object.entries(files).map(([path, content]) => [`/owner/tiny/resolve/main/${path}`, content])), '/api/models/owner/tiny/tree/main': JSON.stringify(tree) }
  const model = '/owner/tiny/resolve/main/onnx/model.onnx'
  const whole = served[model]!
  // Without its first byte the file matches neither the listed size nor the hash.
  served[model] = whole.slice(1)
  await serve(served)

  const knowledge = openKnowledge()
  await expect(embed(knowledge, 'owner/tiny', 'cat')).rejects.toThrow('Failed to set up transformers cache: "onnx/model.onnx" arrived damaged')
  // A rejected download must leave no model folder, or the next call could take it for a complete
  // model.
  expect(existsSync(join(knowledge.userDataPath, 'transformers/owner/tiny'))).toBe(false)
  served[model] = whole
  expect(rounded(await embed(knowledge, 'owner/tiny', 'cat'))).toEqual([[0.6, 0.8, 0]])
  await expect(embed(knowledge, 'owner/busy', 'cat')).rejects.toThrow('does not answer now')
  await expect(embed(knowledge, '../../data', 'cat')).rejects.toThrow('cannot be the name of a file')
  // Checked last, after a damaged, a successful, a refused and a misnamed request, so none of them
  // may leave the folder for arriving files behind.
  expect(existsSync(join(knowledge.userDataPath, 'transformers.arriving'))).toBe(false)
})
