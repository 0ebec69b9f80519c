/*
 * Offers a table of functions as MCP tools over standard input and output. The tool list is
 * derived from the keys of that table and a call looks its function up there, so a new entry is
 * all that a new tool needs. Command-line switches change what the server announces and how it
 * reacts to being closed.
 */
import { writeSync } from 'node:fs'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { CallToolRequestSchema, ListPromptsRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'

/** A tool server whose functions do what servers should not. Started as a program, it speaks over its input and output. */
const text = (value: unknown) => ({ content: [{ type: 'text', text: String(value) }] })
const never = new Promise<never>(() => {})
/**
 * Lives as long as the process, so after a restart `count` begins at 1 again.
 */
let callCount = 0

const functions: Record<string, (args: Record<string, unknown>) => unknown> = {
  count: () => text(++callCount),
  pid: () => text(process.pid),
  env: ({ name }) => text(process.env[String(name)]),
  wait: async ({ ms }) => {
    await new Promise(resolve => setTimeout(resolve, Number(ms)))
    return text('waited')
  },
  // Leaves one call open while the event loop goes on serving others, unlike `hang`, which blocks
  // the whole thread.
  never: () => never,
  /** Answers nobody else either. */
  hang: () => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0),
  exit: () => {
    console.error('The key secret-key-123 has expired')
    process.exit(3)
  },
  // Answers with structured content alone, without the usual `content` list.
  order: () => ({ structuredContent: { order: 7 } }),
  fail: () => ({ ...text('No such file'), isError: true }),
  large: ({ megabytes }) => text('x'.repeat(Number(megabytes) * 1024 * 1024)),
}

const server = new Server({ name: 'fixture', version: '1' }, { capabilities: { tools: { listChanged: process.argv.includes('--changing') }, prompts: {} } })
server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: Object.keys(functions).map(name => ({ name, inputSchema: { type: 'object' as const } })) }))
// Prompts are announced as a capability, yet listing them fails.
server.setRequestHandler(ListPromptsRequestSchema, () => {
  throw new Error('No prompts today')
})
server.setRequestHandler(CallToolRequestSchema, async ({ params }) => await functions[params.name]!(params.arguments ?? {}) as object)

// Some servers stay when their program closes the connection.
if (process.argv.includes('--stubborn')) {
  // A handler of its own replaces the default exit on SIGTERM, and the timer keeps the process
  // alive once its input is closed.
  process.on('SIGTERM', () => {})
  setInterval(() => {}, 1000)
}
// Written before the transport connects, so a client meets a line that is not JSON ahead of the
// first message.
writeSync(1, 'Welcome! {"this is": no message\n\n')
await server.connect(new StdioServerTransport())
