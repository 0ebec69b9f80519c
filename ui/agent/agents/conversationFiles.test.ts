import { expect, it, vi } from 'vitest'
import { noteAgentWork } from './conversationFiles.ts'
import { requestAgents } from './requestAgents.ts'

const world = vi.hoisted(() => ({ workspaces: [] as { slug: string, extras: object }[] }))
vi.mock('./requestAgents.ts', () => ({ requestAgents: vi.fn() }))
vi.mock('#ui/data/workspaces/workspaceRows.ts', () => ({ fetchAllWorkspaces: async () => world.workspaces }))
vi.mock('#ui/data/exchange/withWorkspaceDatabase.ts', () => ({ withWorkspaceDatabase: async () => [{ conversationId: 'c', sessionId: null }] }))

const workspaces = { first: [], copy: ['1'], copyOfCopy: ['1', '2'], otherCopy: ['3'] }
const rowOf = (slug: string) => ({ slug, extras: { agentFolders: workspaces[slug as keyof typeof workspaces] } }) as never

it.each([
  ['first', ['copy'], []],
  ['copy', ['first', 'copyOfCopy'], []],
  ['copy', ['first', 'otherCopy'], ['c-1']],
  // Its conversation may have been deleted in the first one, where the files were to stay.
  ['copyOfCopy', [], ['c-2']],
])('deletes with the workspace "%s" what its agents have written, unless a copy tells of it: %j', async (deleted, left, folders) => {
  world.workspaces = left.map(rowOf)
  await (await noteAgentWork(rowOf(deleted)))()
  expect(requestAgents).toHaveBeenLastCalledWith('agents:deleteFiles', { conversationIds: folders })
})
