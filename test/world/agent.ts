import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'

// A coding agent with bad manners; the text of a prompt says which. Arguments: what goes wrong at its start.
const [manner] = process.argv.slice(2)
const write = (text: string | Buffer) => new Promise<void>(resolve => process.stdout.write(text, () => resolve()))
const send = (message: object) => write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
const answers = new Map<unknown, (answer: any) => void>()
const modes = { currentModeId: 'yolo', availableModes: [{ id: 'yolo' }, { id: 'default' }] }
let sessions = 0
let questions = 0

function ask(sessionId: string, toolCall: object): Promise<any> {
  const id = questions++
  void send({ id, method: 'session/request_permission', params: { sessionId, toolCall, options: [{ optionId: 'yes', kind: 'allow_once' }, { optionId: 'no', kind: 'reject_once' }] } })
  return new Promise(resolve => answers.set(id, resolve))
}

const acts: Record<string, (sessionId: string, update: (update: object) => Promise<void>) => Promise<string | void>> = {
  async greet(sessionId, update) {
    await write('What a lovely day\n')
    const line = Buffer.from(`${JSON.stringify({ method: 'session/update', params: { sessionId, update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'Grüße' } } } })}\n`)
    const middle = line.indexOf('ü') + 1
    await write(line.subarray(0, middle))
    await wait(50)
    await write(line.subarray(middle))
    await update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: '' } })
  },
  async ask(sessionId, update) {
    const { outcome } = await ask(sessionId, { toolCallId: 'edit-1', kind: 'edit', title: 'rm -rf node_modules' })
    // The call stays open.
    await update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: outcome.optionId ?? outcome.outcome } })
    return outcome.outcome === 'cancelled' ? 'cancelled' : undefined
  },
  async askInVain(sessionId) {
    void ask(sessionId, { toolCallId: 'edit-1' })
    await send({ method: '$/cancel_request', params: { requestId: questions - 1 } })
  },
  async command(_, update) {
    const { pid } = spawn('sleep', ['60'], { stdio: 'ignore' })
    await update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: `${process.pid} ${pid}` } })
    await wait(60_000)
  },
  /** Goes on whatever one says. */
  work: () => new Promise(() => {}),
  async spend() {
    process.stderr.write('Credit balance is too low\n')
  },
  async die() {
    process.stderr.write('Out of ideas\n')
    await wait(50)
    process.exit(3)
  },
}

async function answer(method: string, params: any): Promise<object> {
  if (method === 'initialize')
    return { result: { agentCapabilities: { loadSession: true } } }
  if (method === 'session/new')
    return manner === 'without-servers' && (!Array.isArray(params.mcpServers) || params.mcpServers.length > 0) ? { error: { code: -32602, message: 'No' } } : { result: { sessionId: `s${++sessions}`, modes } }
  if (method === 'session/set_mode' && manner !== 'headstrong')
    return { result: {} }
  if (method === 'session/load') {
    const { outcome } = await ask(params.sessionId, { toolCallId: 'old' })
    await send({ method: 'session/update', params: { sessionId: params.sessionId, update: { sessionUpdate: 'user_message_chunk', content: { type: 'text', text: outcome.optionId } } } })
    return { result: null }
  }
  if (method === 'session/prompt') {
    const update = (update: object) => send({ method: 'session/update', params: { sessionId: params.sessionId, update } })
    const act = acts[params.prompt[0].text]
    return act ? { result: { stopReason: await act(params.sessionId, update) ?? 'end_turn' } } : { error: { code: -32603, message: 'Internal error', data: { details: 'No such act' } } }
  }
  return { error: { code: -32601, message: 'Method not found' } }
}

if (manner === 'broken') {
  console.log('Unknown option: --acp')
  process.exitCode = 2
}
else {
  console.log('Welcome!')
  createInterface({ input: process.stdin }).on('line', async (line) => {
    const { id, method, params, result } = JSON.parse(line)
    if (!method)
      answers.get(id)?.(result)
    else if (id !== undefined && manner !== 'silent')
      await send({ id, ...await answer(method, params) })
  }).on('close', () => process.exit())
}
