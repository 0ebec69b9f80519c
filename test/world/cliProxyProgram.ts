/*
 * Runs from top to bottom as one of several short-lived commands or as a server. Version, help and
 * foreign settings end it before the configuration is read. A sign-in then writes a file into the
 * folder named by auth-dir and exits. Without a sign-in it serves models, which a timer derives
 * from the files in that same folder, so the two kinds of run meet only through the disk.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { parseArgs } from 'node:util'
import { answerChatCompletion } from './openaiCompatible.ts'
import { sendJson, startStandIn } from './standIn.ts'

/**
 * Plays the program that serves subscriptions of coding services. Like it, it ends with code 0 after most failures.
 * SIGN_IN says how a sign-in goes: "expired" after a while, "waiting" for ever, or else well.
 */
const { SIGN_IN, PGSTORE_DSN } = process.env
const TOKEN = 'secret-token'
const SERVICES: Record<string, { maker: string, models: string[] }> = {
  antigravity: { maker: 'antigravity', models: ['gemini-3-pro-preview', 'claude-opus-5-5'] },
  claude: { maker: 'anthropic', models: ['claude-opus-5-5'] },
  codex: { maker: 'openai', models: ['gpt-6.1-sol', 'gpt-6-luna'] },
  kimi: { maker: 'moonshot', models: ['kimi-k3'] },
}

console.log('CLIProxyAPI Version: 7.3.8, Commit: abcdef0, BuiltAt: 2026-12-01T10:00:00Z')
// The version line above goes to standard output, the help to standard error, and "-v" ends with
// code 2 although it has answered.
if (['-v', '-h'].includes(process.argv[2]!)) {
  console.error(`Usage of cli-proxy-api:\n${[...Object.keys(SERVICES).map(name => `  -${name}-login`), '  -config string', '  -no-browser'].join('\n    \tSome help\n')}`)
  process.exit(process.argv[2] === '-v' ? 2 : 0)
}
// A .env file in the working directory is enough to stop the program, with code 0 and before any
// sign-in or server.
if (PGSTORE_DSN || existsSync('.env')) {
  console.log('The settings are elsewhere')
  process.exit()
}

/**
 * Without strict, options that are not declared, such as the logins, are accepted and become true.
 */
const { values } = parseArgs({ strict: false, options: { config: { type: 'string' } } })
const config = readFileSync(String(values.config), 'utf8')
/**
 * Reads one line that starts with the name and takes the rest as JSON: "port: 8317" gives the
 * number 8317, and text must stand in double quotes or parsing throws. A missing setting is null.
 */
const setting = (name: string) => JSON.parse(new RegExp(`^${name}: (.*)$`, 'm').exec(config)?.[1] ?? 'null')
const folder: string = setting('auth-dir')

const service = Object.keys(SERVICES).find(name => values[`${name}-login`])
if (service) {
  if (service === 'kimi') {
    process.stdout.write('To authenticate, please visit:\nhttps://www.kimi.example/dev')
    await wait(150)
    process.stdout.write('ice?from=cli\n\nUser code: XY12-')
    await wait(150)
    process.stdout.write('AB34\n')
  }
  else {
    console.log(`Listening on http://localhost:54545/callback\nVisit the following URL to continue authentication:\nhttps://${service}.example/oauth/authorize?state=1`)
  }
  if (SIGN_IN === 'waiting')
    await wait(600_000)
  await wait(1200)
  // An expired sign-in also ends with code 0, so only the new file tells success from failure.
  if (SIGN_IN !== 'expired')
    writeFileSync(join(folder, `${service}-me@google.example.json`), JSON.stringify({ type: service, access_token: TOKEN }), { mode: 0o600 })
  process.exit()
}

/** Each model once, whoever serves it. A damaged file serves nobody. */
function readModels(): Map<string, string> {
  const types = readdirSync(folder).map((file) => {
    try {
      return JSON.parse(readFileSync(join(folder, file), 'utf8')).type
    }
    catch {
      return undefined
    }
  })
  // A file without a known type adds nothing. If two files offer the same model, as antigravity
  // and claude do with claude-opus-5-5, the map keeps one entry with the maker of the later file.
  return new Map(types.flatMap(type => SERVICES[type]?.models.map(id => [id, SERVICES[type]!.maker] as const) ?? []))
}

const keys: string[] = setting('api-keys') ?? []
/**
 * Empty until the first tick of the timer after 300 ms. Until then the list of models is empty and
 * a chat gets 502.
 */
let models = new Map<string, string>()
// Printed before the port is opened, so this line alone does not show that requests are answered.
console.log('API server started successfully')
await startStandIn(({ path, headers, body }, response) => {
  if (path === '/healthz')
    return sendJson(response, { status: 'ok' })
  // The health check above needs no key. With no keys in the settings, nothing else does either.
  if (keys.length > 0 && !keys.includes(String(headers.authorization).replace('Bearer ', '')))
    return sendJson(response, { error: 'Missing API key' }, 401)
  if (path === '/v1/models')
    return sendJson(response, { object: 'list', data: Array.from(models, ([id, maker]) => ({ id, object: 'model', created: 0, owned_by: maker })) })
  if (path !== '/v1/chat/completions')
    return sendJson(response, { error: 'Not Found' }, 404)
  if (!models.has(body.model))
    return sendJson(response, { error: { message: `unknown provider for model ${body.model}`, type: 'server_error' } }, 502)
  // A port that cannot be opened is logged below and ends the program with code 0.
  return answerChatCompletion(body, response)
}, setting('port')).catch((error: Error) => {
  console.log(error.message)
  process.exit()
})
// The proxy notices sign-ins only after a moment, also those from before its start.
setInterval(() => models = readModels(), 300)
// Leaves time for replies to end before the process does.
process.on('SIGTERM', () => setTimeout(() => process.exit(), 500))
