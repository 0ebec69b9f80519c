/*
 * Serves the workspace storage and archive channels over the folder named on the command line and
 * repeats one chosen job without end. Each round waits for its answer before its number goes to
 * standard output, so a process that reads the output knows which rounds were done. The loop has
 * no way out but a failure or a kill.
 */
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createWorkspaceStorageArea } from '#main/storage/workspaceStorageArea.ts'
import { silentPage } from './silentPage.ts'

/** The storage in a process of its own, which does one request after another until it is killed. */
const [userDataPath, job, parentPath] = process.argv.slice(2)
const D = 'workspaces/t1/vorn.cloud.db'

const channels = createChannelRegistry()
createWorkspaceStorageArea({ userDataPath: userDataPath!, log: console }).register(channels)
const page = silentPage()
const call = async (action: string, request: unknown): Promise<any> => channels.answer(page, `workspaceStorage:${action}`, [request])

const archive = async (action: string, request = {}): Promise<any> => channels.answer(page, `workspaceArchives:${action}`, [{ id: 'a', ...request }])

const jobs: Record<string, (round: number) => Promise<unknown>> = {
  // Both rows of a round go in one batch and carry the same round number, so a lone row shows a
  // batch that was cut apart.
  write: round => call('dbBatch', {
    dbPath: D,
    statements: ['left', 'right'].map(side => ({ sql: 'INSERT INTO pairs VALUES (?, ?, ?)', params: [round, side, 'x'.repeat(5000)], method: 'run' })),
  }),
  // The parent folder alternates: round 1 goes to "1", round 2 to "0", so each round has a real
  // move to do.
  relocate: round => call('relocate', { slug: 't1', parentPath: `${parentPath}/${round % 2}` }),
  restore: async () => {
    await archive('discard')
    await archive('pack')
    await archive('unpack')
    await archive('replaceAll', { folders: ['t1'], keepsLocations: false })
  },
  import: async () => call('dbImport', { dbPath: D, data: (await call('dbExport', { dbPath: D })).data }),
}

async function workUntilKilled(): Promise<never> {
  for (let round = 1; ; round++) {
    await jobs[job!]!(round)
    process.stdout.write(`${round}\n`)
  }
}

void workUntilKilled()
