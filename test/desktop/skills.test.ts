import type { RepoSkillRequest, SkillInfo, SkillsRequests } from '#shared/channels/skills.ts'
import type { StandIn } from '#test/world/standIn.ts'
import { createHash } from 'node:crypto'
import { existsSync, lstatSync, mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { createSkillStore } from '#main/skills/skillStore.ts'
import { builtInSkills } from '#registries/skills.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { AGENT_NATIVE_SKILLS_DIRS } from '#shared/skills/agentSkillFolders.ts'
import { startGitHub } from '#test/world/gitHub.ts'
import { openSkills } from './skillsClient.ts'

vi.mock('node:fs/promises', async (load) => {
  const real = await load<typeof import('node:fs/promises')>()
  return { ...real, rename: vi.fn(real.rename) }
})

const agentFolders = Object.values(AGENT_NATIVE_SKILLS_DIRS)
const builtInIds = builtInSkills.map(({ skillId }) => skillId).sort()
const fileOf = (name: string, description = 'For tests') => `---\nname: ${name}\ndescription: ${description}\n---\nDo it`

let home: string
let log: ReturnType<typeof openSkills>['log']
let skills: string
let ask: <C extends keyof SkillsRequests>(channel: C, ...args: Parameters<SkillsRequests[C]>) => Promise<ReturnType<SkillsRequests[C]>>

beforeEach(() => {
  const opened = openSkills()
  ;({ home, skillsFolder: skills, log, ask } = opened)
  return opened.remove
})

function put(path: string, content = fileOf('given')) {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
}
const listed = async () => (await ask('skills:discover')).data!.skills.map(({ skillId }) => skillId).filter(id => !builtInIds.includes(id)).sort()
const create = (name: string, content = fileOf(name)) => ask('skills:create', { name, content })
const sync = (enabledSkillIds: string[], skillIds?: string[]) => ask('skills:syncAgentLinks', { enabledSkillIds, skillIds })
/** What each agent's folder shows under a name. */
const linksNamed = (name: string) => agentFolders.map(folder => lstatSync(join(home, folder, name), { throwIfNoEntry: false })).map(entry => entry && (entry.isSymbolicLink() ? 'link' : 'real'))

describe('skills on the disk', () => {
  it('begin with the built-in ones, which keep what the user changed, and stay away when they are deleted', async () => {
    const { skills: first, homeDir } = (await ask('skills:discover')).data!
    expect(first.map(({ skillId }) => skillId).sort()).toEqual(builtInIds)
    expect(homeDir).toBe(home)
    const [changed, deleted] = first.map(({ skillId }) => skillId)
    await ask('skills:update', { skillId: changed!, content: fileOf('mine') })
    expect(await ask('skills:delete', { skillId: deleted! })).toEqual({ status: 200, data: true })
    const again = (await ask('skills:discover')).data!.skills
    expect(again.find(({ skillId }) => skillId === changed)!.meta.name).toBe('mine')
    expect(again.map(({ skillId }) => skillId)).toEqual(first.map(({ skillId }) => skillId).filter(id => id !== deleted))
    expect((await create(deleted!)).status).toBe(200)
  })

  it('begin with all built-in ones also after a start that could not write them', async () => {
    vi.mocked(rename).mockRejectedValueOnce(new Error('The disk is full'))
    expect((await ask('skills:discover')).data!.skills).toHaveLength(builtInIds.length - 1)
    expect((await ask('skills:discover')).data!.skills).toHaveLength(builtInIds.length)
  })

  it('are real folders with a valid file; nothing else is listed', async () => {
    put(join(skills, 'good', 'SKILL.md'))
    put(join(skills, 'file'))
    put(join(skills, 'empty', 'other.md'))
    put(join(skills, 'headless', 'SKILL.md'), '\n---\nname: a\ndescription: b\n---')
    put(join(home, 'elsewhere', 'SKILL.md'))
    symlinkSync(join(home, 'elsewhere'), join(skills, 'linked'))
    expect(await listed()).toEqual(['good'])
  })

  it.each<[string, () => Promise<object>, object]>([
    ['a skill that exists', () => create('taken'), { status: 409, message: 'Skill already exists' }],
    ['content without a description', () => create('new', '---\nname: new\n---'), { status: 400, message: 'Invalid SKILL.md content' }],
    ['an empty name', () => create(' '), { status: 500, message: '[skills] skillId is required' }],
    ['a name that leads out', () => create('../out'), { status: 500, message: '[skills] Invalid skillId: ../out' }],
    ['the folder above', () => ask('skills:delete', { skillId: ' .. ' }), { status: 500, message: '[skills] Invalid skillId:  .. ' }],
    ['an update of nothing', () => ask('skills:update', { skillId: 'new', content: fileOf('new') }), { status: 400, message: 'Invalid skill update payload' }],
    ['an update without a head', () => ask('skills:update', { skillId: 'taken', content: 'x' }), { status: 400, message: 'Invalid skill update payload' }],
    ['reading nothing', () => ask('skills:readContent', { skillId: 'new' }), { status: 404, message: 'Skill not found' }],
    ['listing nothing', () => ask('skills:readFiles', { skillId: 'new' }), { status: 404, message: 'Skill not found' }],
  ])('refuse %s', async (_, request, expected) => {
    put(join(skills, 'taken', 'SKILL.md'))
    expect(await request()).toEqual(expected)
    expect(readdirSync(skills).filter(name => !builtInIds.includes(name))).toEqual(['taken'])
    expect(readFileSync(join(skills, 'taken', 'SKILL.md'), 'utf8')).toBe(fileOf('given'))
  })

  it('are created, read, changed and deleted by their trimmed names', async () => {
    put(join(skills, 'mine', 'notes', 'b.md'))
    put(join(skills, 'mine', 'notes', '.vorn-skill-source.json'))
    put(join(skills, 'mine', '.vorn-skill-source.json'))
    const path = join(skills, 'mine')
    expect(await create(' mine ', fileOf('other'))).toEqual({ status: 200, data: { skillId: 'mine', path, skillMdPath: join(path, 'SKILL.md'), meta: { name: 'other', description: 'For tests' } } })
    symlinkSync(home, join(path, 'notes', 'a-link'))
    expect((await ask('skills:readFiles', { skillId: 'mine ' })).data).toEqual(['notes/.vorn-skill-source.json', 'notes/a-link', 'notes/b.md', 'SKILL.md'])
    await ask('skills:update', { skillId: 'mine', content: fileOf('newer') })
    expect(await ask('skills:readContent', { skillId: 'mine' })).toEqual({ status: 200, data: fileOf('newer') })
    await ask('skills:create', { name: 'copy', content: fileOf('copy'), copyOf: 'mine' })
    expect((await ask('skills:readFiles', { skillId: 'copy' })).data).toEqual(['notes/.vorn-skill-source.json', 'notes/a-link', 'notes/b.md', 'SKILL.md'])
    expect(existsSync(join(skills, 'copy', '.vorn-skill-source.json'))).toBe(false)
    for (const skillId of ['mine', 'copy'])
      await ask('skills:delete', { skillId })
    expect(readdirSync(skills)).toEqual([])
    expect(existsSync(home)).toBe(true)
  })

  it('never write through links', async () => {
    put(join(home, 'elsewhere', 'SKILL.md'), 'not ours')
    mkdirSync(join(skills, 'half'), { recursive: true })
    symlinkSync(join(home, 'elsewhere'), join(skills, 'linked'))
    symlinkSync(join(home, 'nowhere'), join(skills, 'dangling'))
    symlinkSync(join(home, 'elsewhere', 'SKILL.md'), join(skills, 'half', 'SKILL.md'))
    expect((await ask('skills:update', { skillId: 'linked', content: fileOf('x') })).status).toBe(400)
    expect((await create('linked')).status).toBe(409)
    expect((await create('dangling')).status).toBe(409)
    expect((await ask('skills:update', { skillId: 'half', content: fileOf('x') })).status).toBe(200)
    expect((await ask('skills:delete', { skillId: 'linked' })).data).toBe(true)
    expect(readFileSync(join(home, 'elsewhere', 'SKILL.md'), 'utf8')).toBe('not ours')
    expect(existsSync(join(home, 'nowhere'))).toBe(false)
    expect(readdirSync(skills).sort()).toEqual(['dangling', 'half'])
  })

  it('stay when they cannot be deleted', async () => {
    await create('kept')
    vi.mocked(rename).mockRejectedValueOnce(new Error('in use'))
    expect(await ask('skills:delete', { skillId: 'kept' })).toEqual({ status: 500, message: 'Failed to delete skill' })
    expect(await listed()).toEqual(['kept'])
  })

  it('are tidied up after a crash: what had arrived half goes, what had given way comes back', async () => {
    put(join(skills, '.half.tmp-1700000000000-abcd1234', 'SKILL.md'))
    put(join(skills, '.kept.old-1700000000000-abcd1234', 'SKILL.md'), fileOf('kept'))
    put(join(skills, '.newer.old-1700000000000-abcd1234', 'SKILL.md'), fileOf('former'))
    put(join(skills, 'newer', 'SKILL.md'), fileOf('newer'))
    expect(await listed()).toEqual(['kept', 'newer'])
    expect(readdirSync(skills).filter(name => name.startsWith('.'))).toEqual([])
    expect(readFileSync(join(skills, 'newer', 'SKILL.md'), 'utf8')).toBe(fileOf('newer'))
  })

  it('that were withdrawn go with their links, unless the user has changed them', async () => {
    const retired = fileOf('retired')
    const store = createSkillStore({ skillsFolder: skills, homeFolder: home, builtInSkills: [], retiredSkillHashes: new Set([createHash('sha256').update(retired).digest('hex')]), log })
    await store.create({ name: 'changed', content: `${retired}!` })
    await store.create({ name: 'retired', content: retired })
    await store.syncAgentLinks({ enabledSkillIds: ['retired'], skillIds: ['retired'] })
    expect((await store.discover()).map(({ skillId }) => skillId)).toEqual(['changed'])
    expect(new Set(linksNamed('retired'))).toEqual(new Set([undefined]))
  })
})

describe('links for coding agents', () => {
  const all = (what: unknown) => agentFolders.map(() => what)

  it('come and go with the skill, and leave alone what the user keeps there', async () => {
    const [first, second, third, fourth] = agentFolders.map(folder => join(home, folder))
    put(join(first!, 'my-skill', 'SKILL.md'), 'the user\'s own')
    mkdirSync(second!, { recursive: true })
    symlinkSync('/tmp/other', join(second!, 'mine'))
    // A link that the program made before its folder was moved.
    symlinkSync(join('/tmp/moved', basename(dirname(skills)), 'skills/my-skill'), join(second!, 'my-skill'))
    mkdirSync(third!, { recursive: true })
    symlinkSync(home, join(third!, 'my-skill'))
    mkdirSync(fourth!, { recursive: true })
    symlinkSync('/tmp/disk-that-is-away/skills/my-skill', join(fourth!, 'my-skill'))
    await create('my-skill')

    expect((await sync(['my-skill'], ['my-skill', ' ', 'gone'])).data).toEqual({ linked: ['my-skill'], unlinked: ['gone'] })
    expect(linksNamed('my-skill')).toEqual(['real', ...all('link').slice(1)])
    expect(readlinkSync(join(second!, 'my-skill'))).toBe(join(skills, 'my-skill'))
    expect((await ask('skills:discoverNative', { agentId: Object.keys(AGENT_NATIVE_SKILLS_DIRS)[1]! })).data).toMatchObject([{ skillId: 'my-skill', path: join(second!, 'my-skill') }])
    expect((await ask('skills:discoverNative', { agentId: 'constructor' })).data).toEqual([])

    expect((await sync(['my-skill'], [])).data).toEqual({ linked: [], unlinked: [] })
    rmSync(join(skills, 'my-skill'), { recursive: true })
    expect((await sync([])).data).toEqual({ linked: [], unlinked: expect.arrayContaining(builtInIds) })
    expect(linksNamed('my-skill')).toEqual(['real', undefined, 'link', 'link', ...all(undefined).slice(4)])
    expect(readlinkSync(join(third!, 'my-skill'))).toBe(home)
    expect(readlinkSync(join(fourth!, 'my-skill'))).toBe('/tmp/disk-that-is-away/skills/my-skill')
    expect(readlinkSync(join(second!, 'mine'))).toBe('/tmp/other')
    expect(readFileSync(join(first!, 'my-skill', 'SKILL.md'), 'utf8')).toBe('the user\'s own')
  })

  it('are made where they can be made, and removed before the skill is', async () => {
    mkdirSync(join(home, dirname(agentFolders[0]!)))
    symlinkSync(join(home, 'nowhere', 'at-all'), join(home, agentFolders[0]!))
    await create('my-skill')
    expect((await sync(['my-skill'], ['my-skill'])).data!.linked).toEqual(['my-skill'])
    expect(linksNamed('my-skill')).toEqual([undefined, ...all('link').slice(1)])
    await ask('skills:delete', { skillId: 'my-skill' })
    expect(linksNamed('my-skill')).toEqual(all(undefined))
  })

  it('show the last switch when it is pressed twice', async () => {
    await create('my-skill')
    await Promise.all([sync(['my-skill'], ['my-skill']), sync([], ['my-skill'])])
    expect(linksNamed('my-skill')).toEqual(all(undefined))
  })
})

describe('skills from a repository', () => {
  let gitHub: StandIn
  beforeAll(async () => {
    gitHub = await startGitHub()
    overrideAddresses({ gitHubFiles: gitHub.address })
  })
  afterAll(() => {
    overrideAddresses({})
    return gitHub.stop()
  })

  const releaseNotes: RepoSkillRequest = { skillId: 'release-notes', repoOwner: 'acme', repoName: 'agent-skills', repoPath: '/skills\\release-notes/', files: ['SKILL.md', 'templates\\entry one.md', 'SKILL.md'], defaultBranch: ' trunk ' }
  const install = (changes: Partial<RepoSkillRequest> = {}) => ask('skills:installFromRepo', { ...releaseNotes, ...changes })
  const namesake: Partial<RepoSkillRequest> = { repoOwner: 'other', repoName: 'skills', repoPath: 'release-notes', files: ['SKILL.md'] }

  it('arrive whole, remember where they came from, and replace their former version', async () => {
    const source = { type: 'github-repo', repoId: 'acme/agent-skills', repoOwner: 'acme', repoName: 'agent-skills', repoPath: 'skills/release-notes', repoSkillId: 'acme/agent-skills:skills/release-notes', defaultBranch: 'trunk' }
    expect(await install()).toEqual({ status: 200, data: { skillId: 'release-notes', path: join(skills, 'release-notes'), skillMdPath: join(skills, 'release-notes', 'SKILL.md'), meta: { name: 'release-notes', description: 'Writes release notes from merged changes.' }, source } })
    expect(gitHub.requests.map(({ path }) => path)).toContain('/acme/agent-skills/trunk/skills/release-notes/templates/entry%20one.md')
    expect(readFileSync(join(skills, 'release-notes', '.vorn-skill-source.json'), 'utf8')).toBe(`${JSON.stringify(source, null, 2)}\n`)
    expect((await ask('skills:discover')).data!.skills.find(({ skillId }) => skillId === 'release-notes')!.source).toEqual(source)

    put(join(skills, 'release-notes', 'stale.md'))
    await install()
    expect((await ask('skills:readFiles', { skillId: 'release-notes' })).data).toEqual(['SKILL.md', 'templates/entry one.md'])
    expect(readdirSync(skills).filter(name => name.startsWith('.'))).toEqual([])
  })

  it('stand beside another skill of the same name', async () => {
    await create('release-notes')
    expect((await install(namesake)).data).toMatchObject({ skillId: 'release-notes(other)', meta: { name: 'release-notes (other)' } })
    expect((await install(namesake)).data!.skillId).toBe('release-notes(other)')
    await create('release-notes(acme)')
    expect((await install()).message).toBe('[skills] Cannot install "release-notes(acme)" from acme/agent-skills/skills/release-notes: local skill directory is already used by a different skill source')
    expect(await listed()).toEqual(['release-notes', 'release-notes(acme)', 'release-notes(other)'])
  })

  it('do not take the place of a folder that is a link', async () => {
    const elsewhere = (await install()).data as SkillInfo
    await rename(elsewhere.path, join(home, 'elsewhere'))
    symlinkSync(join(home, 'elsewhere'), elsewhere.path)
    expect((await install()).data!.skillId).toBe('release-notes(acme)')
    expect(lstatSync(elsewhere.path).isSymbolicLink()).toBe(true)
  })

  it('come back as they were when the new version cannot take their place', async () => {
    await install()
    const real = vi.mocked(rename).getMockImplementation()!
    vi.mocked(rename).mockImplementationOnce(real).mockRejectedValueOnce(new Error('disk full'))
    expect((await install()).message).toBe('[skills] Failed to install "release-notes" from acme/agent-skills@trunk: disk full')
    expect(readdirSync(skills).sort()).toEqual(['release-notes'])
    expect((await ask('skills:readFiles', { skillId: 'release-notes' })).data).toHaveLength(2)
  })

  const missing = Array.from({ length: 6 }, (_, index) => `x${index}.txt`)
  const notFound = (path: string) => `${path} -> HTTP 404 Not Found (${gitHub.address}/acme/agent-skills/main/skills/release-notes/${path})`
  it.each<[string, Partial<RepoSkillRequest>, () => string]>([
    ['a missing file', { files: ['SKILL.md', 'x0.txt'], defaultBranch: '' }, () => `[skills] Failed to install "release-notes" from acme/agent-skills@main: [skills] Download failed for "release-notes": 1 file(s). ${notFound('x0.txt')}`],
    ['many missing files', { files: ['SKILL.md', ...missing], defaultBranch: 'main' }, () => `[skills] Failed to install "release-notes" from acme/agent-skills@main: [skills] Download failed for "release-notes": 6 file(s). ${missing.slice(0, 3).map(notFound).join('; ')}`],
    ['a file without a head', { repoPath: 'skills/nameless', files: ['SKILL.md'] }, () => '[skills] Failed to install "release-notes" from acme/agent-skills@trunk: [skills] Invalid SKILL.md frontmatter for "release-notes"'],
    ['no files', { files: [] }, () => '[skills] files list is empty'],
    ['a nameless file', { files: ['SKILL.md', '//'] }, () => '[skills] file path is empty'],
    ['a file outside', { files: ['SKILL.md', 'a\\..\\..\\b'] }, () => '[skills] Invalid file path segment in: a\\..\\..\\b'],
    ['a folder outside', { repoPath: 'a/../b' }, () => '[skills] Invalid repoPath segment in: a/../b'],
    ['a skill outside', { skillId: '..' }, () => '[skills] Invalid skillId: ..'],
    ['no skill file at the top', { files: ['docs/SKILL.md'] }, () => '[skills] Invalid files list for "release-notes": missing SKILL.md'],
  ])('leave nothing behind after %s', async (_, changes, message) => {
    expect(await install(changes)).toEqual({ status: 500, message: message() })
    expect(existsSync(skills) ? readdirSync(skills) : []).toEqual([])
  })

  it('do not use an owner as a path', async () => {
    await create('release-notes')
    expect((await install({ repoOwner: '../../out' })).message).toBe('[skills] Invalid skillId: release-notes(../../out)')
    expect(existsSync(join(home, 'out)'))).toBe(false)
  })
})

it('says that skills cannot be kept where nothing can be written', async () => {
  writeFileSync(join(home, 'data'), '')
  expect((await ask('skills:discover')).status).toBe(500)
  expect(log.error).toHaveBeenCalledWith('Skills discover error:', expect.any(Error))
})
