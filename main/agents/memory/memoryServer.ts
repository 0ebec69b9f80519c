/*
 * Serves one tool over standard input and output that looks up a user's memory. Listing the tools
 * leaves a marker file, and a call reads the memories and hands the arguments to `findMemory`.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { findMemory, MEMORY_ARGUMENTS } from './findMemory.ts'

// A program of its own, which a coding agent starts. Its user's memories lie in the file that the environment names.
const path = process.env.USER_PERSONA_MEMORY_FILE ?? ''

const server = new Server({ name: 'vorn-user-persona-memory', version: '1.0.0' }, { capabilities: { tools: {} } })
server.setRequestHandler(ListToolsRequestSchema, async () => {
  // `isKnownToAgent` in the session's memory waits for this file, so its name must stay the same
  // in both places.
  await writeFile(`${path}.asked`, '')
  return {
    tools: [{
      name: 'get_user_persona_memory',
      description: 'Fetches detailed user persona memory text by memory ID when concise metadata is insufficient.',
      inputSchema: {
        type: 'object' as const,
        properties: Object.fromEntries(Object.entries(MEMORY_ARGUMENTS).map(([name, description]) => [name, { type: 'string', description }])),
      },
      annotations: { readOnlyHint: true },
    }],
  }
})
server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
  // Nothing is cached here, so a file replaced between two calls takes effect at the next one.
  const memories = JSON.parse(await readFile(path, 'utf8'))
  return { content: [{ type: 'text', text: findMemory(memories, params.arguments) }] }
})
// Connects after both handlers are set, so the first request already finds them.
await server.connect(new StdioServerTransport())
