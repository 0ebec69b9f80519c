import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { findUnusedCodexCopies } from './unusedCodexCopies.ts'

const message = { type: 'response_item', payload: { type: 'message', role: 'user' } }
const sessions: Record<string, object[]> = {
  original: [{ type: 'session_meta', payload: {} }],
  copy: [{ type: 'session_meta', payload: { history_base: { thread_id: 'original' } } }, { type: 'response_item', payload: { type: 'message', role: 'developer' } }],
  older: [{ type: 'session_meta', payload: { forked_from_id: 'original' } }],
  used: [{ type: 'session_meta', payload: { forked_from_id: 'original' } }, message],
}

it('finds the copies of Codex in which nobody has said anything', async () => {
  const folder = join(homedir(), '.codex/sessions/2026/01/02')
  mkdirSync(folder, { recursive: true })
  for (const [id, lines] of Object.entries(sessions))
    writeFileSync(join(folder, `rollout-2026-${id}.jsonl`), `${lines.map(line => JSON.stringify(line)).join('\n')}\n{"type":"response_item","payl`)
  expect([...await findUnusedCodexCopies([...Object.keys(sessions), 'missing'])]).toEqual(['copy', 'older'])
})
