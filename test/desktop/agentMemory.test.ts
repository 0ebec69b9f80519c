import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { getDefaultEnvironment, StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { expect, it } from 'vitest'
import { createSessionMemory } from '#main/agents/memory/sessionMemory.ts'

it('serves what each prompt tells of the user, and says when the agent has asked for it', async () => {
  const memory = await createSessionMemory(`${homedir()}/memories`, { detailsById: { tea: 'Oolong' } })
  const { command, args, env } = memory.server
  expect(statSync(env.USER_PERSONA_MEMORY_FILE!).mode & 0o077).toBe(0)
  expect(await memory.isKnownToAgent({ waits: false })).toBe(false)

  const agent = new Client({ name: 'agent', version: '1' })
  await agent.connect(new StdioClientTransport({ command, args, env: { ...getDefaultEnvironment(), ...env } }))
  const [tool] = (await agent.listTools()).tools
  expect(await memory.isKnownToAgent({ waits: true })).toBe(true)
  const ask = async () => (await agent.callTool({ name: tool!.name, arguments: { id: 'tea' } })).content
  expect(await ask()).toEqual([{ type: 'text', text: 'Oolong' }])
  await memory.write({ detailsById: { tea: 'Sencha' } })
  expect(await ask()).toEqual([{ type: 'text', text: 'Sencha' }])
  await agent.close()
  await memory.remove()
})
