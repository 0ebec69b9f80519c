import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { networkInterfaces } from 'node:os'
import { fileURLToPath } from 'node:url'
import { deviceNetworkIp } from './whoAmI.ts'

const KEPT_MS = 60_000
/** The program's start waits for it. */
const PATIENCE_MS = 2000

type AskScript = (address: string) => Promise<string>

let kept: { place: string, until: number, ask: Promise<AskScript> } | undefined
let compiled: { text: string, run: AskScript } | undefined

/** What the script by which a company chooses its proxies says of an address, such as "PROXY host:port; DIRECT". */
export async function askProxyScript(script: string, address: string): Promise<string> {
  // In another network the same address leads to another script, or to none.
  const place = script + JSON.stringify(networkInterfaces())
  if (kept?.place !== place || kept.until < Date.now()) {
    const loading = kept = { place, until: Date.now() + KEPT_MS, ask: load(script) }
    loading.ask.catch(() => kept === loading && (kept = undefined))
  }
  return (await kept.ask)(address)
}

async function load(script: string): Promise<AskScript> {
  const text = script.startsWith('file:') ? await readFile(fileURLToPath(script), 'utf8') : await fetchDirectly(script)
  // The interpreter never gives back the memory of a script.
  if (compiled?.text !== text)
    compiled = { text, run: await compile(text) }
  const { run } = compiled
  const answers = new Map<string, Promise<string>>()
  return (address) => {
    const answer = answers.get(address) ?? run(address)
    answers.set(address, answer)
    return answer
  }
}

async function fetchDirectly(address: string): Promise<string> {
  const { Agent, fetch } = await import('undici')
  const response = await fetch(address, { dispatcher: new Agent(), signal: AbortSignal.timeout(PATIENCE_MS) })
  if (!response.ok)
    throw new Error(`${address} answers with status ${response.status}`)
  return response.text()
}

async function compile(text: string): Promise<AskScript> {
  const [{ getQuickJS }, { createPacResolver }] = await Promise.all([import('@tootallnate/quickjs-emscripten'), import('pac-resolver')])
  const findProxyForUrl = createPacResolver(await getQuickJS(), text, { sandbox: { myIpAddress: findOwnAddress, alert: () => {} } })
  // Some say nothing of what needs no proxy.
  return async address => await findProxyForUrl(address) || 'DIRECT'
}

/** That from which the system would reach the outside. Nothing is sent there, where a company's wall may swallow it. */
async function findOwnAddress(): Promise<string> {
  const socket = createSocket('udp4')
  try {
    socket.connect(53, '8.8.8.8')
    await once(socket, 'connect')
    return socket.address().address
  }
  catch {
    return deviceNetworkIp() ?? '127.0.0.1'
  }
  finally {
    socket.close()
  }
}
