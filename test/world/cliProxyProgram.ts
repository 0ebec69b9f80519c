import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { parseArgs } from 'node:util'
import { sendJson, startStandIn } from './standIn.ts'

/**
 * Plays the program that serves subscriptions of coding services. Like it, it ends with code 0 after most failures.
 * SIGN_IN says how a sign-in goes: "expired" after a while, "waiting" for ever, or else well.
 */
const { SIGN_IN, PGSTORE_DSN } = process.env
const TOKEN = 'secret-token'
const MAKERS: Record<string, string> = { claude: 'anthropic', codex: 'openai', antigravity: 'antigravity', kimi: 'moonshot' }

console.log('CLIProxyAPI Version: 7.3.8, Commit: abcdef0, BuiltAt: 2026-12-01T10:00:00Z')
if (['-v', '-h'].includes(process.argv[2]!)) {
  console.error(`Usage of cli-proxy-api:\n${[...Object.keys(MAKERS).map(name => `  -${name}-login`), '  -config string', '  -no-browser'].join('\n    \tSome help\n')}`)
  process.exit(process.argv[2] === '-v' ? 2 : 0)
}
if (PGSTORE_DSN || existsSync('.env')) {
  console.log('The settings are elsewhere')
  process.exit()
}

const { values } = parseArgs({ strict: false, options: { config: { type: 'string' } } })
const config = readFileSync(String(values.config), 'utf8')
const setting = (name: string) => JSON.parse(new RegExp(`^${name}: (.*)$`, 'm').exec(config)?.[1] ?? 'null')
const folder: string = setting('auth-dir')

const service = Object.keys(MAKERS).find(name => values[`${name}-login`])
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
  if (SIGN_IN !== 'expired')
    writeFileSync(join(folder, `${service}-me@google.example.json`), JSON.stringify({ type: service, access_token: TOKEN }), { mode: 0o600 })
  process.exit()
}

const keys: string[] = setting('api-keys') ?? []
await startStandIn(({ path, headers }, response) => {
  if (path === '/healthz')
    return sendJson(response, { status: 'ok' })
  if (keys.length > 0 && !keys.includes(String(headers.authorization).replace('Bearer ', '')))
    return sendJson(response, { error: 'Missing API key' }, 401)
  const makers = readdirSync(folder).map(file => MAKERS[JSON.parse(readFileSync(join(folder, file), 'utf8')).type])
  sendJson(response, { object: 'list', data: makers.map(maker => ({ id: `model-of-${maker}`, object: 'model', created: 0, owned_by: maker })) })
}, setting('port')).catch((error: Error) => {
  console.log(error.message)
  process.exit()
})
// Replies end before it does.
process.on('SIGTERM', () => setTimeout(() => process.exit(), 500))
