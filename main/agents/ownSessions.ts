import type { DesktopLogger } from '../shell/log/desktopLogger.ts'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { createOrder } from '#shared/createOrder.ts'
import { renamePatiently } from '../shell/system/files.ts'

/**
 * "checkpoint": the past of a session. "copy": what goes on from one, or from a session that another
 * program holds. "unused": nobody has said anything in it yet.
 * Agents list them all like sessions of the user's.
 */
interface OwnSession { kind: 'checkpoint' | 'copy' | 'unused', /** Whose past it is. */ of?: string, /** Counts the checkpoints of a session. */ number?: number }

/** Each checkpoint is a whole copy of its session. Of those before the newest ones, only each tenth is kept. */
const NEWEST = 10
const KEPT_EACH = 10

/** The sessions that the program has made at agents by itself, so that it can tidy up after itself. */
export function createOwnSessions({ path, log }: { path: string, log: DesktopLogger }) {
  let loading: Promise<Map<string, OwnSession>> | undefined
  const inOrder = createOrder()

  // Every prompt looks here: a missing or damaged list must not hold it up.
  const load = () => loading ??= readFile(path, 'utf8').then(text => new Map<string, OwnSession>(Object.entries(JSON.parse(text)))).catch(() => new Map())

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
    /** Answers those that can go now. */
    async addCheckpoint(sessionId: string, of: string): Promise<string[]> {
      let numbered: { id: string, number: number }[] = []
      await change((sessions) => {
        sessions.set(sessionId, { kind: 'checkpoint', of })
        let last = -1
        numbered = [...sessions].filter(([, { kind, of: owner }]) => kind === 'checkpoint' && owner === of).map(([id, session]) => {
          // Older versions gave them none.
          last = session.number ?? last + 1
          sessions.set(id, { ...session, number: last })
          return { id, number: last }
        })
      })
      return numbered.slice(0, -NEWEST).filter(({ number }) => number % KEPT_EACH !== 0).map(({ id }) => id)
    },
    forget: (sessionId: string) => change(sessions => sessions.delete(sessionId)),
    /** From now on it is more than what it was copied from. */
    async use(sessionId: string): Promise<void> {
      if ((await load()).get(sessionId)?.kind === 'unused')
        await change(sessions => sessions.set(sessionId, { kind: 'copy' }))
    },
    kindOf: async (sessionId: string) => (await load()).get(sessionId)?.kind,
    checkpointsOf: async (sessionId: string) => [...await load()].filter(([, { kind, of }]) => kind === 'checkpoint' && of === sessionId).map(([id]) => id),
    /** Another session goes on in the place of this one. */
    moveCheckpoints: (from: string, to: string) => change(sessions => sessions.forEach((session, id) => session.of === from && sessions.set(id, { ...session, of: to }))),
    /** Nobody looks for these in a list. */
    async isHidden(): Promise<(sessionId: string) => boolean> {
      const sessions = await load()
      return sessionId => ['checkpoint', 'unused'].includes(sessions.get(sessionId)?.kind ?? '')
    },
  }
}

export type OwnSessions = ReturnType<typeof createOwnSessions>
