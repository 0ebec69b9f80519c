import type { ProxyScriptFunctions } from './proxyScriptService.ts'
import { readFile } from 'node:fs/promises'
import { networkInterfaces } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { createRestingThread } from '#main/threads/restingThread.ts'

const KEPT_MS = 60_000
/** How long the program's start waits for the script's file, and for a thread that the script keeps busy. */
const PATIENCE_MS = 2000
const PULSE_MS = 1000
/** The interpreter is loaded by then. */
const LOADING_MS = 12_000
/** Most systems look for a name for ten seconds, and many scripts ask for several. */
const ANSWER_MS = 180_000
const NEVER_ENDS = 'It does not come to an end'

interface LoadedScript {
  place: string
  until: number
  text: Promise<string>
  answers: Map<string, Promise<string>>
  /** What the script has said last of each address, in this network. */
  lastAnswers: Map<string, string>
  isStuck?: boolean
  /** The interpreter may take seconds to load, which is no fault of the script. */
  isLoaded?: Promise<unknown>
}

let kept: LoadedScript | undefined

function newThread() {
  return createRestingThread<ProxyScriptFunctions>({
    module: new URL('./proxyScriptService.ts', import.meta.url),
    settings: undefined,
    log: console,
    restsAfterMs: KEPT_MS,
  })
}
let thread = newThread()

/** What the script by which a company chooses its proxies says of an address, such as "PROXY host:port; DIRECT". */
export async function askProxyScript(address: string, question: string): Promise<string> {
  // In another network the same address leads to another script, or to none.
  const place = address + JSON.stringify(networkInterfaces())
  if (kept?.place !== place || kept.until < Date.now()) {
    // What the script says late of a former network goes into a map that nobody reads any more.
    const lastAnswers = kept?.place === place ? kept.lastAnswers : new Map<string, string>()
    const loading = kept = { place, until: Date.now() + KEPT_MS, text: load(address), answers: new Map(), lastAnswers }
    loading.text.catch(() => kept === loading && (kept = undefined))
  }
  const script = kept
  const answer = script.answers.get(question) ?? script.text.then(text => run(script, text, question))
  script.answers.set(question, answer)
  const lastAnswer = script.lastAnswers.get(question)
  // A slow script delays nobody for long: its last answer is used instead.
  return lastAnswer === undefined ? answer : Promise.race([answer, sleep(PATIENCE_MS, lastAnswer, { ref: false })])
}

async function run(script: LoadedScript, text: string, question: string): Promise<string> {
  if (script.isStuck)
    throw new Error(NEVER_ENDS)
  const answered = new AbortController()
  // Asked once: the thread gives no second answer while the script is stuck.
  script.isLoaded ??= thread.ask('isFree').catch(() => {})
  try {
    const answer = await Promise.race([thread.ask('findProxy', text, question), failWhenStuck(script, answered.signal)])
    script.lastAnswers.set(question, answer)
    return answer
  }
  finally {
    answered.abort()
  }
}

/** Fails for a script that never ends, which would hold up all questions. One that waits for the system's answers leaves its thread free. */
async function failWhenStuck(script: LoadedScript, answered: AbortSignal): Promise<never> {
  await Promise.race([script.isLoaded, sleep(LOADING_MS, undefined, { ref: false, signal: answered })])
  const end = Date.now() + ANSWER_MS
  let isFree = true
  while (isFree && Date.now() < end) {
    await sleep(PULSE_MS, undefined, { ref: false, signal: answered })
    isFree = await Promise.race([thread.ask('isFree'), sleep(PATIENCE_MS, false, { ref: false })])
  }
  if (!isFree && !script.isStuck) {
    Object.assign(script, { isStuck: true, until: Date.now() + KEPT_MS })
    // The thread takes a while to stop, and another network's script need not wait for that.
    void thread.stop()
    thread = newThread()
  }
  throw new Error(NEVER_ENDS)
}

async function load(address: string): Promise<string> {
  return address.startsWith('file:') ? readFile(fileURLToPath(address), 'utf8') : fetchDirectly(address)
}

async function fetchDirectly(address: string): Promise<string> {
  const { Agent, fetch } = await import('undici')
  const response = await fetch(address, { dispatcher: new Agent(), signal: AbortSignal.timeout(PATIENCE_MS) })
  if (!response.ok)
    throw new Error(`${address} answers with status ${response.status}`)
  return response.text()
}
