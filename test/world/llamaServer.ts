/*
 * Handles the version and fault cases first, then loads the preset file into a map of models and
 * serves it over HTTP. Requests share that map: a reload replaces it, a completion marks its model
 * as loaded and counts itself as running, and an unload resets only the state. The preset is read
 * before the server starts, because requests look their model up there.
 */
import { readFileSync } from 'node:fs'
import { parseArgs } from 'node:util'
import { sendJson, startStandIn } from './standIn.ts'

/** Plays the server of llama.cpp, as a program with its arguments. It says one word in 20 ms. */
interface Model { section: string, value: 'unloaded' | 'loaded', replies: number }

const { values } = parseArgs({ strict: false })
/**
 * Expects name and value as two arguments, so `--port 8080` gives "8080".
 */
const option = (name: string) => process.argv[process.argv.indexOf(`--${name}`) + 1]!

function end(message: string): never {
  console.error(message)
  process.exit(1)
}

if (values.version) {
  console.log('version: 0.7.0 (build 6900, commit abc)')
  process.exit()
}
if (process.env.LLAMA_FAULT)
  end(process.env.LLAMA_FAULT)

let models = new Map<string, Model>()
function readPreset() {
  // Blank lines part the blocks. The first two are dropped, one by `slice` and one by the
  // destructuring; each later block must open with its id in brackets.
  const [, ...sections] = readFileSync(option('models-preset'), 'utf8').split('\n\n').slice(1)
  models = new Map(sections.map((section) => {
    const id = /^\[(.*)\]/.exec(section)![1]!
    const earlier = models.get(id)
    // An unchanged section keeps its object, and with it its state and running replies. A changed
    // one gets a new object.
    return [id, earlier?.section === section ? earlier : { section, value: 'unloaded', replies: 0 }]
  }))
}
readPreset()

await startStandIn(async ({ path, body }, response) => {
  const { pathname, searchParams } = new URL(path, 'http://localhost')
  const id = body.model ?? searchParams.get('model')
  const model = models.get(id)
  if (pathname === '/health')
    return sendJson(response, { status: 'ok' })
  if (pathname === '/models' && searchParams.has('reload'))
    readPreset()
  if (pathname === '/models' || pathname === '/v1/models')
    return sendJson(response, { data: [...models].map(([id, { value, section }]) => ({ id, status: { value, preset: section } })) })
  if (!model)
    return sendJson(response, { error: { code: 400, message: `model '${id}' not found` } }, 400)
  if (pathname === '/models/unload') {
    model.value = 'unloaded'
    return sendJson(response, { success: true })
  }
  if (pathname === '/slots')
    return sendJson(response, [{ is_processing: model.replies > 0 }])
  if (pathname === '/v1/embeddings')
    return sendJson(response, model.section.includes('embedding = true') ? { data: [{ embedding: [1, 2] }] } : {}, model.section.includes('embedding = true') ? 200 : 501)

  model.value = 'loaded'
  model.replies++
  response.writeHead(200)
  for (let word = 0; word < body.max_tokens; word++) {
    await new Promise(resolve => setTimeout(resolve, 20))
    // Objects are compared, not ids, so a reload that changed or removed the section breaks off a
    // running reply.
    if (models.get(id) !== model)
      return response.end('proxy error: Failed to read connection')
    response.write('data: {"choices":[{"delta":{"content":" word"}}]}\n\n')
  }
  model.replies--
  response.end('data: [DONE]\n\n')
}, Number(option('port'))).catch((error: Error) => end(error.message))
