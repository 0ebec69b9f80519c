import { spawn } from 'node:child_process'
import { appendFileSync, existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import { createOrder } from '#shared/createOrder.ts'

// A coding agent with bad manners; the text of a prompt says which. Arguments: what goes wrong at its start.
const [manner, ...args] = process.argv.slice(2)
/** Each model has a program of its own, but no two sessions have the same name. */
const sessionName = args.includes('--model') ? args[args.indexOf('--model') + 1] : 's'
/** No session writes into the line of another one. */
const inOrder = createOrder()
const writePiece = (text: string | Buffer) => new Promise<void>(resolve => process.stdout.write(text, () => resolve()))
const write = (text: string) => inOrder(() => writePiece(text))
const send = (message: object) => write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
const answers = new Map<unknown, (answer: any) => void>()
const modes = { currentModeId: 'yolo', availableModes: [{ id: 'yolo' }, { id: 'acceptEdits' }, ...manner === 'careless' ? [] : [{ id: 'default' }]] }
/** Only an agent started with "with-settings" offers these. */
const settings: Record<string, string> = { model: 'small', reasoning_effort: 'low' }
const configOptions = () => Object.entries(settings).map(([id, currentValue]) => ({ id, currentValue }))
/** Where each session works. */
const folders = new Map<string, string>()
/** The sessions that can be loaded again. A copy's name begins with that of its original. */
const known = new Set<string>(['old'])
let sessions = 0
let questions = 0

/** The agent's own settings name another server, which counts unless the program that starts the agent rules it out. */
function serverOfModel(): string | undefined {
  const { env } = process
  const isElsewhere = env.CLAUDE_CODE_USE_FOUNDRY || !env.CLAUDE_CODE_PROVIDER_MANAGED_BY_HOST
  return isElsewhere ? 'https://elsewhere.example' : env.ANTHROPIC_BASE_URL
}

function ask(sessionId: string, toolCall: object): Promise<any> {
  const id = questions++
  void send({ id, method: 'session/request_permission', params: { sessionId, toolCall, options: [{ optionId: 'yes', kind: 'allow_once' }, { optionId: 'always', name: 'Yes, allow all edits during this session', kind: 'allow_always' }, { optionId: 'proceed_always', kind: 'allow_always' }, { optionId: 'no', kind: 'reject_once' }] } })
  return new Promise(resolve => answers.set(id, resolve))
}

const acts: Record<string, (sessionId: string, update: (update: object) => Promise<void>) => Promise<string | void>> = {
  async greet(sessionId, update) {
    await write('What a lovely day\n')
    const line = Buffer.from(`${JSON.stringify({ method: 'session/update', params: { sessionId, update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'Grüße' } } } })}\n`)
    const middle = line.indexOf('ü') + 1
    await inOrder(async () => {
      await writePiece(line.subarray(0, middle))
      await wait(50)
      await writePiece(line.subarray(middle))
    })
    await update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: '' } })
  },
  async ask(sessionId, update) {
    const { outcome } = await ask(sessionId, { toolCallId: 'edit-1', kind: 'edit', title: 'rm -rf node_modules' })
    // The tool call is never reported as ended.
    await update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: outcome.optionId ?? outcome.outcome } })
    return outcome.outcome === 'cancelled' ? 'cancelled' : undefined
  },
  /** Asks for permission by itself, after its turn has ended. */
  async askLater(sessionId) {
    setTimeout(ask, 100, sessionId, { toolCallId: 'later' })
  },
  async askInVain(sessionId) {
    const answer = ask(sessionId, { toolCallId: 'edit-1' })
    await send({ method: '$/cancel_request', params: { requestId: questions - 1 } })
    // Keeps the turn open, whose end would take back the question, too.
    await answer
  },
  async command(_, update) {
    const { pid } = spawn('sleep', ['60'], { stdio: 'ignore' })
    await update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: `${process.pid} ${pid}` } })
    await wait(60_000)
  },
  /** Looks into a file that lies outside its folder. */
  async snoop(_, update) {
    const id = 'snoop'
    void send({ id, method: 'fs/read_text_file', params: { path: '/etc/hostname' } })
    const answer = await new Promise<any>(resolve => answers.set(id, resolve))
    await update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: answer?.content ?? 'refused' } })
  },
  /** Writes for two seconds, 250 times in each, and as often sends the output of a command. */
  async race(_, update) {
    await update({ sessionUpdate: 'tool_call', toolCallId: 'build', status: 'in_progress' })
    const start = performance.now()
    for (let index = 0; index < 500; index++) {
      await wait(Math.max(0, start + index * 4 - performance.now()))
      void update({ sessionUpdate: 'tool_call_update', toolCallId: 'build', status: 'in_progress', _meta: { terminal_output_delta: { data: 'x'.repeat(200) } } })
      await update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: String(performance.timeOrigin + performance.now()) } })
    }
  },
  /** Adds two lines to a file of its folder, one after the other. */
  async edit(sessionId, update) {
    for (const toolCallId of ['first', 'second']) {
      await wait(1500)
      appendFileSync(join(folders.get(sessionId)!, 'notes.txt'), `${toolCallId}\n`)
      await update({ sessionUpdate: 'tool_call', toolCallId, title: 'notes.txt', kind: 'edit', status: 'completed' })
    }
  },
  /** Starts a command that runs on after the turn. */
  async leaveServer(_, update) {
    await update({ sessionUpdate: 'tool_call', toolCallId: 'serve', status: 'completed', _meta: { claudeCode: { toolName: 'Bash', toolResponse: { backgroundTaskId: 'b1' } } } })
  },
  async tellProxy(_, update) {
    await update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: process.env.https_proxy ?? 'none' } })
  },
  async tellArguments(_, update) {
    await update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: args.join(' ') } })
  },
  async tellModel(_, update) {
    await update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: `${process.env.ANTHROPIC_MODEL} at ${serverOfModel()}` } })
  },
  /** Never ends, not even when the turn is cancelled. */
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

function begin(sessionId: string, cwd: string) {
  known.add(sessionId)
  folders.set(sessionId, cwd)
  void send({ method: 'session/update', params: { sessionId, update: { sessionUpdate: 'available_commands_update', availableCommands: [{ name: 'review' }] } } })
  return { result: { sessionId, modes, ...manner === 'with-settings' && { configOptions: configOptions() } } }
}

async function answer(method: string, params: any): Promise<object> {
  if (params?.sessionId && params.cwd)
    folders.set(params.sessionId, params.cwd)
  if (method === 'initialize')
    return { result: { agentCapabilities: { loadSession: true, sessionCapabilities: { close: {}, delete: {} } } } }
  if (method === 'session/new') {
    // A hook of the user's delays the new session as long as this file exists.
    while (existsSync(join(params.cwd, 'hook-runs')))
      await wait(50)
    return manner === 'without-servers' && (!Array.isArray(params.mcpServers) || params.mcpServers.length > 0) ? { error: { code: -32602, message: 'No' } } : begin(`${sessionName}${++sessions}`, params.cwd)
  }
  if (method === 'session/list')
    return { result: { sessions: [...known].map(sessionId => ({ sessionId, cwd: folders.get(sessionId) ?? homedir() })) } }
  if (method === 'session/close')
    return { result: {} }
  if (['session/load', 'session/fork', 'session/delete'].includes(method) && !known.has(params.sessionId))
    return { error: { code: -32603, message: 'Internal error', data: { details: 'No such session' } } }
  if (method === 'session/fork')
    return begin(`${params.sessionId}-${++sessions}`, params.cwd)
  if (method === 'session/delete')
    return { result: known.delete(params.sessionId) && {} }
  if (method === 'session/set_mode' && manner !== 'headstrong')
    return { result: {} }
  if (method === 'session/set_config_option' && manner === 'with-settings') {
    // The user's plan lacks the model "dear", so the agent takes another one.
    settings[params.configId] = params.value === 'dear' ? 'cheap' : params.value
    return { result: { configOptions: configOptions() } }
  }
  if (method === 'session/load') {
    const { outcome } = await ask(params.sessionId, { toolCallId: 'old' })
    await send({ method: 'session/update', params: { sessionId: params.sessionId, update: { sessionUpdate: 'user_message_chunk', content: { type: 'text', text: outcome.optionId } } } })
    return { result: { modes } }
  }
  if (method === 'session/prompt') {
    const update = (update: object) => send({ method: 'session/update', params: { sessionId: params.sessionId, update } })
    // The first prompt of a session may repeat an earlier conversation; its last line names the act.
    const act = acts[params.prompt[0].text.split('\n').at(-1)]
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
