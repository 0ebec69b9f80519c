import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { renamePatiently } from '#main/shell/system/files.ts'
import { createOrder } from '#shared/createOrder.ts'
import { once } from '#shared/once.ts'

/**
 * "checkpoint": the past of a session. "copy": what goes on from one, or from a session that another
 * program holds. "unused": nobody has said anything in it yet.
 * Agents list them all like sessions of the user's.
 */
interface OwnSession {
  kind: 'checkpoint' | 'copy' | 'unused'
  /** The session to which a checkpoint belongs. */
  of?: string
  /** Counts the checkpoints of a session. */
  number?: number
}

/** Each checkpoint is a whole copy of its session. Of those before the newest ones, only each tenth is kept. */
const NEWEST = 10
const KEPT_EACH = 10

/** A list of the sessions that the program itself has made, so that it can delete them later. */
export function createOwnSessions({ path, log }: { path: string, log: DesktopLogger }) {
  const inOrder = createOrder()

  // Every prompt reads this list, and must not fail when the list is missing or damaged.
  const load = once(() => readFile(path, 'utf8').then(text => new Map<string, OwnSession>(Object.entries(JSON.parse(text)))).catch(() => new Map()))

  function save(sessions: Map<string, OwnSession>): Promise<void> {
    return inOrder(async () => {
      await mkdir(dirname(path), { recursive: true })
      await writeFile(`${path}.new`, JSON.stringify(Object.fromEntries(sessions)))
      await renamePatiently(`${path}.new`, path)
    }).catch(error => log.warn('The list of the program\'s own sessions could not be written:', error))
  }

  async function change(edit: (sessions: Map<string, OwnSession>) => void): Promise<void> {
    const sessions = await load()
    edit(sessions)
    await save(sessions)
  }

  return {
    add: (sessionId: string, session: OwnSession) => change(sessions => sessions.set(sessionId, session)),
    /** Answers the checkpoints that can be deleted now. */
    async addCheckpoint(sessionId: string, of: string): Promise<string[]> {
      let numbered: { id: string, number: number }[] = []
      await change((sessions) => {
        sessions.set(sessionId, { kind: 'checkpoint', of })
        let last = -1
        numbered = [...sessions].filter(([, { kind, of: owner }]) => kind === 'checkpoint' && owner === of).map(([id, session]) => {
          // Older versions gave checkpoints no number.
          last = session.number ?? last + 1
          sessions.set(id, { ...session, number: last })
          return { id, number: last }
        })
      })
      return numbered.slice(0, -NEWEST).filter(({ number }) => number % KEPT_EACH !== 0).map(({ id }) => id)
    },
    forget: (sessionId: string) => change(sessions => sessions.delete(sessionId)),
    /** After its first prompt a session is no longer hidden: it counts as a copy. */
    async use(sessionId: string): Promise<void> {
      if ((await load()).get(sessionId)?.kind === 'unused')
        await change(sessions => sessions.set(sessionId, { kind: 'copy' }))
    },
    kindOf: async (sessionId: string) => (await load()).get(sessionId)?.kind,
    checkpointsOf: async (sessionId: string) => [...await load()].filter(([, { kind, of }]) => kind === 'checkpoint' && of === sessionId).map(([id]) => id),
    /** Gives a session's checkpoints to the one that goes on in its place. */
    moveCheckpoints: (from: string, to: string) =>
      change(sessions => sessions.forEach((session, id) => session.of === from && sessions.set(id, { ...session, of: to }))),
    /** Checkpoints and unused sessions do not belong in the user's lists. */
    async isHidden(): Promise<(sessionId: string) => boolean> {
      const sessions = await load()
      return sessionId => ['checkpoint', 'unused'].includes(sessions.get(sessionId)?.kind ?? '')
    },
  }
}

export type OwnSessions = ReturnType<typeof createOwnSessions>
