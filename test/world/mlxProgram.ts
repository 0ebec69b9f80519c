/*
 * Checks its environment and command, then serves the models found in the cache folder and passes
 * chat requests on to the shared answer function. The folder is read anew for each request that
 * needs it, so models added later are found without a restart.
 */
import { readdirSync } from 'node:fs'
import { answerChatCompletion } from './openaiCompatible.ts'
import { sendJson, startStandIn } from './standIn.ts'

/** Plays the MLX server, as a program with its arguments. It knows the models of the cache that it is told of. */
const [, , command, ...options] = process.argv
const { MLXK_PYTHON = '', RESOURCES_PATH = '', HF_HUB_CACHE = '', MLX_FAULT } = process.env

function end(message: string): never {
  console.error(message)
  process.exit(1)
}

// The second test is needed because every string starts with an empty one.
if (!MLXK_PYTHON.startsWith(RESOURCES_PATH) || !RESOURCES_PATH)
  end('The Python of this bundle was not found')
if (command === '--version') {
  console.log('mlxk2 cli.py mlxk2 2.1.0')
  process.exit()
}
if (MLX_FAULT || command !== 'server')
  end(MLX_FAULT ?? 'Unknown command')

/**
 * A folder `models--org--name` becomes the id `org/name`.
 */
const modelIds = () => readdirSync(HF_HUB_CACHE).filter(name => name.startsWith('models--')).map(name => name.split('--').slice(1).join('/'))

await startStandIn(({ path, body }, response) => {
  if (path === '/health')
    return sendJson(response, { status: 'ok' })
  if (path === '/v1/models')
    return sendJson(response, { object: 'list', data: modelIds().map(id => ({ id, object: 'model' })) })
  // Ends the whole process without an answer, with exit code 3.
  if (path === '/crash')
    process.exit(3)
  if (path !== '/v1/chat/completions' || !modelIds().includes(body.model))
    return sendJson(response, { error: { message: `Model ${body.model} not found in ${HF_HUB_CACHE}` } }, 404)
  return answerChatCompletion(body, response)
}, Number(options[options.indexOf('--port') + 1])).catch((error: Error) => end(error.message))
