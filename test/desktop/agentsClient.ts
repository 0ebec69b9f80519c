import type { ACPAgentId } from '#shared/agents/agentIds.ts'
import type { EventChannel, RequestAnswer, RequestArgs, RequestChannel } from '#shared/channels/channels.ts'
import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect } from 'vitest'
import { createAgentsArea } from '#main/agents/agentsArea.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { silentPage } from './silentPage.ts'

function silent() {}
export const log = { error: silent, warn: silent, info: silent, verbose: silent, debug: silent, silly: silent, log: silent }

const programs = join(homedir(), '.local/bin')

/** A program of the user's, before all others of its name. */
export function install(name: string, script: string): void {
  mkdirSync(programs, { recursive: true })
  for (const profile of ['.profile', '.zprofile'])
    writeFileSync(join(homedir(), profile), `PATH='${programs}':"$PATH"\n`)
  writeFileSync(join(programs, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
}

/** A coding agent with these manners. */
export const installAgent = (name: string, version = '1.0.0', manner = ''): void => install(name, `[ "$1" = --version ] && exec echo '${version}'\nexec '${process.execPath}' '${join(import.meta.dirname, '../world/agent.ts')}' '${manner}' "$@"`)

/** The area of the coding agents, as the page has it. */
export function openAgents() {
  const userDataPath = join(homedir(), 'data')
  const events: { channel: EventChannel, payload: any }[] = []
  const channels = createChannelRegistry()
  const area = createAgentsArea({ userDataPath, log, notifyToWindow: (channel, payload) => events.push({ channel, payload }) })
  area.register(channels)
  const ask = async <C extends RequestChannel>(channel: C, ...args: RequestArgs<C>) => channels.answer(silentPage(), channel, args) as Promise<RequestAnswer<C>>
  return {
    userDataPath,
    events,
    channels,
    ask,
    payloads: (channel: EventChannel) => events.filter(event => event.channel === channel).map(({ payload }) => payload),
    async begin(agentId: ACPAgentId) {
      const answer = await ask('agents:createSession', { agentId, conversationId: 'a/../b' })
      expect(answer).toMatchObject({ status: 200 })
      return answer.data!
    },
    stop: () => area.stop!(),
  }
}
