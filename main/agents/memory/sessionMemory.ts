import type { UserPersonaMemoryPayload } from '#shared/channels/agents.ts'
import type { AgentMcpServer } from '../session/mcpServerShapes.ts'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { pathExists, renamePatiently } from '#main/shell/system/files.ts'

/** Some agents begin a session before its tool servers are ready. */
const PATIENCE_MS = 3000

/**
 * What a session's agent may know of the user. The server that gives it the memories reads them at each
 * question from a file that only the user can read, so each prompt may change them.
 */
export async function createSessionMemory(folder: string, payload: UserPersonaMemoryPayload) {
  const path = join(folder, `${crypto.randomUUID()}.json`)

  async function write({ detailsById, titlesById }: UserPersonaMemoryPayload): Promise<void> {
    await writeFile(`${path}.new`, JSON.stringify({ detailsById, titlesById }), { mode: 0o600 })
    await renamePatiently(`${path}.new`, path)
  }

  await mkdir(folder, { recursive: true, mode: 0o700 })
  await write(payload)
  const server: AgentMcpServer = {
    name: 'vorn-user-persona-memory',
    command: process.execPath,
    args: [join(import.meta.dirname, 'memoryServer.ts')],
    env: { USER_PERSONA_MEMORY_FILE: path },
  }
  return {
    server,
    write,
    /** Whether the agent has asked the server for its tool: no agent reports by itself which tools it has. */
    async isKnownToAgent({ waits }: { waits: boolean }): Promise<boolean> {
      const deadline = Date.now() + (waits ? PATIENCE_MS : 0)
      while (Date.now() < deadline && !await pathExists(`${path}.asked`))
        await wait(50)
      return pathExists(`${path}.asked`)
    },
    remove: async () => void await Promise.all([path, `${path}.asked`].map(file => rm(file, { force: true }))),
  }
}

export type SessionMemory = Awaited<ReturnType<typeof createSessionMemory>>
