import { createReadStream } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { isRecord } from '#shared/isRecord.ts'
import { inCodexHome } from './codexHome.ts'

function parse(line: string): { type?: unknown, payload?: unknown } {
  try {
    return JSON.parse(line) ?? {}
  }
  catch {
    // Codex may still be writing this line.
    return {}
  }
}

/** Whether a session began as a copy of another one, and nobody has said anything in it. */
async function isUnusedCopy(path: string): Promise<boolean> {
  const file = createReadStream(path)
  let isCopy = false
  try {
    for await (const line of createInterface({ input: file })) {
      const { type, payload } = parse(line)
      if (!isRecord(payload))
        continue
      if (type === 'response_item' && payload.type === 'message' && ['user', 'assistant'].includes(String(payload.role)))
        return false
      if (type === 'session_meta')
        isCopy ||= Boolean((isRecord(payload.history_base) && payload.history_base.thread_id) || payload.forked_from_id || payload.parent_thread_id)
    }
    return isCopy
  }
  finally {
    // Leaving the loop does not end the stream, which would go on to the end of the file.
    file.destroy()
  }
}

/** Codex lists unused copies beside their originals, under the same title. A copy whose file is not found counts as used. */
export async function findUnusedCodexCopies(sessionIds: readonly string[]): Promise<Set<string>> {
  const folder = inCodexHome('sessions')
  const files = await readdir(folder, { recursive: true }).catch(() => [])
  const found = await Promise.all(sessionIds.map(async (id) => {
    const file = files.find(name => name.endsWith(`${id}.jsonl`))
    return file && await isUnusedCopy(join(folder, file)).catch(() => false) ? [id] : []
  }))
  return new Set(found.flat())
}
