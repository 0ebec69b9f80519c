/*
 * Acts on its command first: it prints a version, waits as a model's runner, fails, or goes on to
 * serve. The server keeps its library on disk as blobs named by their SHA-256 and manifests that
 * list them, so models outlast a restart. Pulling and creating both end in `createModel`, and the
 * later requests read the manifest back. Pruning runs before the server starts, so no request can
 * be writing a blob meanwhile.
 */
import type { ServerResponse } from 'node:http'
import { spawn } from 'node:child_process'
import { hash } from 'node:crypto'
import { existsSync, globSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { sendJson, startStandIn } from './standIn.ts'

/**
 * Plays the program of an Ollama release: "serve" with its environment, and "-v". Its library has every model but
 * those named "gone…"; one named "broken…" ends in the middle, one named "long…" takes a few seconds, and one named "slow…" for ever.
 */
const { OLLAMA_HOST = '127.0.0.1:11434', OLLAMA_MODELS = '', OLLAMA_NOPRUNE, OLLAMA_PROGRAM = '', OLLAMA_FAULT } = process.env
const [command] = process.argv.slice(2)

if (command === '-v') {
  console.log('Warning: could not connect to a running Ollama instance\nWarning: client version is 0.34.0')
  process.exit()
}
// Plays the program that runs one model.
if (command === 'runner')
  await wait(600_000)
// A runner whose wait of ten minutes is over also arrives here and exits with 1.
if (command !== 'serve' || OLLAMA_FAULT) {
  console.error(`Error: ${OLLAMA_FAULT ?? `unknown command "${command}"`}`)
  process.exit(1)
}

const manifests = join(OLLAMA_MODELS, 'manifests-v2/registry.ollama.ai/library')
/**
 * The colon is replaced for the file name: `sha256:ab` is stored as `blobs/sha256-ab`. Pruning
 * reverses this.
 */
const blobOf = (digest: string) => join(OLLAMA_MODELS, 'blobs', digest.replace(':', '-'))
/**
 * A name without a tag means "latest": `m` leads to `m/latest`, and `m:7b` to `m/7b`.
 */
const pathOf = (model: string) => join(manifests, ...(model.includes(':') ? model : `${model}:latest`).split(':'))

function write(path: string, content: string) {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
}
function writeBlob(content: string) {
  const digest = `sha256:${hash('sha256', content)}`
  write(blobOf(digest), content)
  return { digest, size: Buffer.byteLength(content) }
}

/**
 * The template has to stay the last layer, because `/api/create` and `/api/show` find it by that
 * position. Blobs are written before the manifest, so a manifest does not name a blob that is
 * still to come.
 */
function createModel(model: string, weights: string[], template = '{{ .Prompt }}'): void {
  const parts = weights.map(content => [content.startsWith('GGUF projector') ? 'projector' : 'model', content])
  const layers = [...parts, ['template', template]].map(([type, content]) => ({ mediaType: `application/vnd.ollama.image.${type}`, ...writeBlob(content!) }))
  const config = writeBlob(JSON.stringify({ model_format: 'gguf', rootfs: { type: 'layers', diff_ids: layers.map(({ digest }) => digest) } }))
  write(pathOf(model), JSON.stringify({ schemaVersion: 2, config, layers }))
}

async function pull(model: string, response: ServerResponse): Promise<void> {
  const send = (record: object) => response.write(`${JSON.stringify(record)}\n`)
  response.writeHead(200)
  send({ status: 'pulling manifest' })
  if (model.startsWith('gone')) {
    send({ error: 'pull model manifest: file does not exist' })
    response.end()
    return
  }
  const digest = `sha256:${hash('sha256', `weights of ${model}`)}`
  // An ordinary model reports 0, 50 and 100. A "long" one counts up in 101 steps of 20 ms, about
  // two seconds. For a "slow" one the condition stays true, and only a closed connection ends the
  // loop.
  for (let completed = 0; completed <= 100 || model.startsWith('slow'); completed += model.startsWith('long') ? 1 : 50) {
    send({ status: `pulling ${digest.slice(7, 19)}`, digest, total: 100, completed })
    await wait(20)
    // A client that leaves stops the pull before the model is created.
    if (response.destroyed)
      return
  }
  // A "broken" pull ends without success or error, and without a model.
  if (!model.startsWith('broken')) {
    createModel(model, [`weights of ${model}`])
    send({ status: 'success' })
  }
  response.end()
}

/** The template comes last. */
const readLayers = (model: string): string[] => JSON.parse(readFileSync(pathOf(model), 'utf8')).layers.map(({ digest }: { digest: string }) => readFileSync(blobOf(digest), 'utf8'))

/**
 * `file` is the path below `manifests`, so `m/latest` becomes the name `m:latest`. The digest is
 * that of the manifest, and so changes with any layer.
 */
function describeModel(file: string) {
  const manifest = readFileSync(join(manifests, file), 'utf8')
  const size = JSON.parse(manifest).layers.reduce((sum: number, layer: { size: number }) => sum + layer.size, 0)
  const name = relative('.', file).replace('/', ':')
  return { name, model: name, size, digest: hash('sha256', manifest), modified_at: '2026-12-24T00:00:00Z', details: { format: 'gguf', family: 'test', parameter_size: '1B', quantization_level: 'Q4_K_M' } }
}

/** At its start the server deletes files that no model names, but none younger than an hour, which a new model may still need. */
if (!OLLAMA_NOPRUNE) {
  // The manifests are joined into one text and searched for each digest, which covers the config
  // as well as the layers.
  const named = globSync('*/*', { cwd: manifests }).map(file => readFileSync(join(manifests, file), 'utf8')).join()
  for (const file of globSync(join(OLLAMA_MODELS, 'blobs/*'))) {
    if (!named.includes(basename(file).replace('-', ':')) && statSync(file).mtimeMs < Date.now() - 60 * 60 * 1000)
      rmSync(file)
  }
}

/**
 * Shared by all requests, so only the first chat starts a process and later ones reuse it.
 */
let runner: ReturnType<typeof spawn> | undefined
await startStandIn(({ path, body, method }, response) => {
  if (path === '/api/version')
    return sendJson(response, { version: '0.34.0' })
  if (path === '/api/tags')
    return sendJson(response, { models: globSync('*/*', { cwd: manifests }).map(describeModel) })
  const blob = /^\/api\/blobs\/(sha256:[0-9a-f]{64})$/.exec(path)?.[1]
  if (blob && method === 'HEAD')
    return response.writeHead(existsSync(blobOf(blob)) ? 200 : 404).end()
  if (blob) {
    // A body that arrives as an object is turned back into text, so its digest matches only if the
    // client sent it in the compact form of `JSON.stringify`.
    const content = typeof body === 'string' ? body : JSON.stringify(body)
    if (`sha256:${hash('sha256', content)}` !== blob)
      return sendJson(response, { error: 'digest mismatch' }, 400)
    writeBlob(content)
    return response.writeHead(201).end()
  }
  const model: string = body.model ?? ''
  if (path === '/api/pull')
    return pull(model, response)
  // Derives a model from an existing one: `slice` drops the old template and keeps the weights.
  // Without a template in the request, the default of `createModel` applies.
  if (path === '/api/create' && existsSync(pathOf(body.from ?? ''))) {
    createModel(model, readLayers(body.from).slice(0, -1), body.template)
    return response.end('{"status":"success"}\n')
  }
  if (path === '/api/create') {
    response.writeHead(200).write('{"status":"parsing GGUF"}\n')
    const files = Object.entries<string>(body.files ?? {}).filter(([name]) => !name.endsWith('.json'))
    // A digest that was not uploaded counts as empty text, which fails the test for GGUF below.
    const weights = files.map(([, digest]) => existsSync(blobOf(digest)) ? readFileSync(blobOf(digest), 'utf8') : '')
    // `weights` and `files` share their order, so the index finds the name that belongs to the
    // contents. Safetensors are accepted by name alone, and a request without weights is refused.
    const isModel = weights.length > 0 && weights.every((content, index) => content.startsWith('GGUF') || files[index]![0].endsWith('.safetensors'))
    if (isModel)
      createModel(model, weights)
    return response.end(isModel ? '{"status":"success"}\n' : '{"error":"unknown model architecture"}\n')
  }
  // All requests below need a model that exists.
  if (!existsSync(pathOf(model)))
    return sendJson(response, { error: `model '${model}' not found` }, 404)
  if (path === '/api/delete') {
    // Only the manifest goes. The blobs stay until a later start prunes them.
    rmSync(pathOf(model))
    return response.writeHead(200).end()
  }
  if (path === '/api/show')
    return sendJson(response, { template: readLayers(model).at(-1) })
  // Models run in a process of their own, which outlives a server that is killed.
  runner ??= spawn(join(dirname(OLLAMA_PROGRAM), '../lib/ollama/llama-server'), ['runner'], { stdio: 'ignore' })
  sendJson(response, { model, created_at: '2026-12-24T00:00:00Z', message: { role: 'assistant', content: `${model} says ${body.messages.at(-1).content}` }, done: true, done_reason: 'stop', prompt_eval_count: 1, eval_count: 1 })
}, Number(OLLAMA_HOST.split(':').at(-1))).catch((error: Error) => {
  // A port that is already taken, for example, ends the program with its message.
  console.error(error.message)
  process.exit(1)
})
