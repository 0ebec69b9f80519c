import type { KnowledgeStackExportMetadata } from '#shared/channels/knowledgeArchives.ts'
import type { ArtifactIdentity } from '#shared/cloud/artifactsApiClient.ts'
import type { StandIn } from '../world/standIn.ts'
import type { Knowledge } from './knowledgeClient.ts'
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createArtifactsArea } from '#main/cloud/artifacts/artifactsArea.ts'
import { ArtifactsApiClient } from '#shared/cloud/artifactsApiClient.ts'
import { createArtifactService } from '../world/artifactService.ts'
import { sendJson, startStandIn } from '../world/standIn.ts'
import { compose, openKnowledge } from './knowledgeClient.ts'

const TEAM = 'platform'
const headers = { Authorization: 'Bearer key' }

let service: StandIn
let access: { apiBaseUrl: string, authToken: string }
let home: Knowledge

beforeEach(async () => {
  const artifacts = createArtifactService()
  service = await startStandIn((request, response) => {
    if (request.path.startsWith('/storage/'))
      return artifacts.answerStorage(request, response)
    return request.headers.authorization === headers.Authorization ? artifacts.answer(request, response, [TEAM]) : sendJson(response, {}, 401)
  })
  access = { apiBaseUrl: `${service.address}/api/`, authToken: 'key' }
  home = openKnowledge()
  mkdirSync(join(home.userDataPath, 'cloud-transfers'))
  writeFileSync(join(home.userDataPath, 'cloud-transfers/left-by-a-killed-program'), '')
  createArtifactsArea({ userDataPath: home.userDataPath, channels: home.channels, notifyToWindow: home.page.send, createLog: () => home.log }).register(home.channels)
})
afterEach(() => service.stop())

const identity = (itemId: string, more: Partial<ArtifactIdentity> = {}): ArtifactIdentity => ({ teamId: TEAM, artifactType: 'tool', scope: 'single', itemId, ...more })
const item = (itemId: string, name = itemId, content: unknown = { itemId }) => ({ identity: identity(itemId), name, contentBase64: Buffer.from(JSON.stringify(content)).toString('base64') })
const uploadList = (...items: ReturnType<typeof item>[]) => home.call('artifacts:uploadJsonList', { ...access, items })
const cancel = (itemId: string) => home.channels.deliver(home.page, 'artifacts:cancelUpload', [{ itemId }])
const progress = () => home.eventsOf('artifacts:uploadProgress')
const sharedNames = async () => ((await new ArtifactsApiClient({ baseURL: access.apiBaseUrl, headers }).list({ teamId: TEAM, limit: 0 })) as { items: { name: string }[] }).items.map(({ name }) => name)
const requestsTo = (method: string, path: string) => service.requests.filter(request => request.method === method && request.path.startsWith(path))
const bodiesStored = () => requestsTo('PUT', '/storage/').map(({ body }) => body)

const record = (id: string) => ({ id, name: `Stack ${id}`, originalId: id, exportId: `${id}-new`, exportVersion: '2.0.0', vectorInfo: { dimensions: 2 } })
const describe = (id: string): KnowledgeStackExportMetadata => ({ version: '2.0.0', exportDate: '2026-01-01T00:00:00.000Z', workspaceSlug: 'w', exportType: 'single', data: { knowledgeStack: record(id) } })
const share = (name: string, id = 'one') => home.call('artifacts:shareToCloud', { ...access, teamId: TEAM, artifactType: 'knowledgeStack', scope: 'single', name, exportMetadata: describe(id) })
const filesLeft = () => readdirSync(join(home.userDataPath, 'cloud-transfers'))

it('uploads a list, and its manifest names only what has arrived', async () => {
  const manifest = item('manifest', 'List', { items: [{ id: 'a' }, { id: 'b' }, { id: 'c' }], count: 3, title: 'Tools' })
  expect(await uploadList(manifest, item('a'), item('b', 'forbidden'), item('c', 'c by form'))).toEqual({
    ok: false,
    uploaded: 2,
    uploadedIncludingManifest: 3,
    failed: 1,
    errors: [{ itemId: 'b', name: 'forbidden', error: expect.stringMatching(/^Error: HTTP 403 Forbidden .*AccessDenied/) }],
  })
  expect(bodiesStored().at(-1)).toEqual({ items: [{ id: 'a' }, { id: 'c' }], count: 2, title: 'Tools' })
  expect(await sharedNames()).toEqual(['List', 'a', 'c by form'])
  expect(requestsTo('DELETE', '/api/artifact/')).toHaveLength(1)
})

it.each([
  ['a manifest alone as it is', [item('manifest', 'List', { items: [{ id: 'x' }] })], { ok: true, uploaded: 0, uploadedIncludingManifest: 1 }, ['List']],
  ['no manifest of nothing', [item('a', 'forbidden'), item('manifest')], { uploaded: 0, uploadedIncludingManifest: 0, failed: 1 }, []],
  ['what got an address', [item('a'), item('b', 'unlisted')], { uploaded: 1, errors: [{ itemId: 'b', name: 'unlisted', error: 'No presigned URL returned' }] }, ['a']],
  ['nothing that was not finalised', [item('a', 'unfinished')], { ok: false, uploaded: 0, errors: [{ itemId: 'a', name: 'unfinished', error: 'Error: Finalize failed: 409 Conflict' }] }, []],
])('shares %s', async (_, items, report, shared) => {
  expect(await uploadList(...items)).toMatchObject(report)
  expect(await sharedNames()).toEqual(shared)
})

it('stops one upload while others go on', async () => {
  const [first, second] = [uploadList(item('a', 'endless')), uploadList(item('b', 'also endless'))]
  await vi.waitFor(() => expect(requestsTo('PUT', '/storage/')).toHaveLength(2))
  // A third upload must not keep the user from cancelling the first two.
  await uploadList(item('c'))
  cancel('a')
  expect(await first).toMatchObject({ ok: false, errors: [{ itemId: 'a', error: 'Cancelled' }] })
  expect(progress().at(-1)).toMatchObject({ itemId: 'a', percent: 100, error: 'Cancelled' })
  expect(requestsTo('DELETE', '/api/artifact/')).toHaveLength(1)
  // When the page closes, its uploads are cancelled.
  home.leave()
  expect(await second).toMatchObject({ errors: [{ itemId: 'b', error: 'Cancelled' }] })
  expect(await sharedNames()).toEqual(['c'])
})

it('takes a stack to the team and from there into another workspace', async () => {
  await compose(home, 'a', [['ferry one', [1, 0]]], { stack: 'one' })
  expect(await share('Ferries')).toEqual({ ok: true })
  expect(progress().at(-1)).toMatchObject({ itemId: 'one', name: 'Ferries', percent: 100 })

  const { result } = await home.call('artifacts:importFromCloud', { ...access, teamId: TEAM, artifactType: 'knowledgeStack', scope: 'single', itemId: 'one', name: 'Ferries', workspaceSlug: 'there' })
  expect(result).toMatchObject({ success: true, count: 1, metadata: describe('one') })
  expect(await home.store('search', { knowledgeStackId: 'one-new', workspaceSlug: 'there', searchType: 'hybrid', queryText: 'ferry', queryEmbedding: Float32Array.from([1, 0]), matchCount: 5 })).toHaveLength(1)
  expect(home.eventsOf('artifacts:downloadProgress').at(-1)).toMatchObject({ percent: 100 })
  expect(filesLeft()).toEqual([])
})

it.each([
  ['the storage refuses', 'forbidden', 'one', 'Upload failed: 403 Forbidden'],
  ['is not finalised', 'unfinished', 'one', 'Finalize failed: 409 Conflict'],
  ['was never composed', 'Ferries', 'never', 'database not found'],
])('tells of a stack that %s, and leaves nothing behind', async (_, name, id, message) => {
  await compose(home, 'a', [['ferry one', [1, 0]]], { stack: 'one' })
  await expect(share(name, id)).rejects.toThrow(message)
  expect(requestsTo('POST', '/api/artifact/presign')).toHaveLength(requestsTo('DELETE', '/api/artifact/').length)
  expect(filesLeft()).toEqual([])
})

it('stops a stack while it is packed or uploaded', async () => {
  await compose(home, 'a', [['ferry one', [1, 0]]], { stack: 'one' })
  const packing = share('Ferries')
  cancel('one')
  expect(await packing).toEqual({ ok: false, cancelled: true })
  expect(service.requests).toEqual([])
  const uploading = share('endless')
  await vi.waitFor(() => expect(requestsTo('PUT', '/storage/')).toHaveLength(1))
  cancel('one')
  expect(await uploading).toEqual({ ok: false, cancelled: true })
  expect(requestsTo('DELETE', '/api/artifact/')).toHaveLength(1)
  expect(filesLeft()).toEqual([])
})

it('shares the stacks of a folder one by one', async () => {
  for (const stack of ['one', 'two'])
    await compose(home, 'a', [[`ferry ${stack}`, [1, 0]]], { stack })
  const stack = (id: string, name = id) => ({ identity: identity(id, { artifactType: 'knowledgeStack', scope: 'folder', folderId: 'f' }), name, exportMetadata: describe(id) })
  expect(await home.call('artifacts:syncFolderToCloud', { ...access, items: [stack('one'), stack('never'), stack('two')] })).toMatchObject({ ok: false, uploaded: 2, failed: 1, errors: [{ itemId: 'never' }] })
  expect(await sharedNames()).toEqual(['one', 'two'])
  expect(filesLeft()).toEqual([])
})
