/*
 * Exercises packing workspaces into a ZIP archive, unpacking one and putting its folders in place,
 * through the channels that a page would call, and then looks at the real files and databases on
 * the disk. Before each test a new data folder is made and the areas are wired to a new channel
 * registry, which leaves `userDataPath` and `call` for the helpers. The helpers keep the order
 * that the channels need: an archive is packed under the id 'out', its bytes are uploaded and
 * unpacked under 'in', and a restore or a placement then takes folders from 'in'. Later tests
 * forge archives and databases by hand to see what is refused or left out. The two tests about
 * knowledge stacks open clients of their own, whose `call` and `userDataPath` hide the ones shared
 * here.
 */
import type { Zippable } from 'fflate'
import type { DesktopArea } from '#main/shell/channelRegistry.ts'
import type { LostWorkspaceFile, UnpackedFolder } from '#shared/channels/workspaceArchives.ts'
import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, lstatSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { unzipSync, zipSync } from 'fflate'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { createAgentsArea } from '#main/agents/agentsArea.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createSkillsArea } from '#main/skills/skillsArea.ts'
import { createWorkspaceStorageArea } from '#main/storage/workspaceStorageArea.ts'
import { compose, openKnowledge } from './knowledgeClient.ts'
import { silentPage } from './silentPage.ts'

/**
 * The areas receive this path when they are created, so a test that calls `start` again gets new
 * areas on the same disk state.
 */
let userDataPath: string
/**
 * Bound anew by `start`, so after a second start the helpers talk to the new areas without being
 * told. The answer is untyped because each channel returns something else.
 */
let call: (channel: string, request?: unknown) => Promise<any>
/** What the page would send by PUT. */
let send: (bytes: Uint8Array) => Promise<unknown>
/**
 * Belongs to the third area that `start` creates and records the slugs of workspaces that are gone
 * for good. It is shared by the whole module, hence the reset before each test.
 */
const forgotten = vi.fn(async (_slug: string) => {})

beforeEach(() => {
  forgotten.mockClear()
  userDataPath = mkdtempSync(join(homedir(), 'archives-'))
  start()
})

/**
 * Wires the areas as a starting app would. Calling it again within a test acts as a restart:
 * nothing but what lies under `userDataPath` is carried over.
 */
function start(): void {
  const channels = createChannelRegistry()
  const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() }
  // Stands in for the transfer of bytes between page and main process. An offered file has its own
  // path as its address, so `pack` can read the answer from the disk. An expected upload stores
  // its receiver in `send`, which passes the bytes on as a single chunk. `send` therefore works
  // only after an upload was announced.
  const uploads = { offer: (path: string) => ({ address: path, withdraw() {} }), expect: (receive: (bytes: AsyncIterable<Uint8Array>) => Promise<unknown>) => {
    send = bytes => receive((async function* () { yield bytes })())
    return 'address'
  } }
  // The last entry has no channels and merely listens for forgotten workspaces.
  const areas: DesktopArea[] = [createSkillsArea({ userDataPath, log }), createAgentsArea({ userDataPath, log: log as never, notifyToWindow() {} }), { register() {}, forgetWorkspace: forgotten }]
  // The storage area gets the other areas through a function, and it is not in that list itself.
  for (const area of [...areas, createWorkspaceStorageArea({ userDataPath, log, uploads: uploads as never, areas: () => areas })])
    area.register(channels)
  const page = silentPage()
  call = async (channel, request) => channels.answer(page, channel, [request])
}

/**
 * The slug goes into the path as it is, so a workspace that was moved elsewhere is still addressed
 * by its usual path.
 */
const run = (slug: string, sql: string) => call('workspaceStorage:dbQuery', { dbPath: `workspaces/${slug}/vorn.cloud.db`, sql })

/**
 * May be called again for the same slug: the table is kept, a further row is added and the
 * attachment is overwritten. After 'precious' and 'newer' the database holds both names, while the
 * attachment holds 'newer'. The text is put into the SQL unescaped, so it must not contain a
 * single quote.
 */
async function make(slug: string, text: string): Promise<void> {
  await call('workspaceStorage:dirCreate', { path: `workspaces/${slug}` })
  await run(slug, 'CREATE TABLE IF NOT EXISTS workspaces (id, name, slug)')
  await run(slug, `INSERT INTO workspaces VALUES ('id-${slug}', '${text}', '${slug}')`)
  await call('workspaceStorage:fileWrite', { path: `workspaces/${slug}/attachments/a`, data: text })
}

/** Changes a database as somebody can who writes it by hand. */
function forge(path: string, sql: string): void {
  // SQLite ignores writable_schema on a defensive connection, so that protection is turned off
  // here. `using` closes the database at the end of the function, before the file is read again.
  using db = new DatabaseSync(path, { defensive: false })
  db.exec(`PRAGMA writable_schema = ON; ${sql}`)
}

/**
 * The request may narrow the archive with `slugs` or `without`; an empty one packs all workspaces.
 */
const pack = async (request = {}): Promise<Uint8Array> => readFileSync(await call('workspaceArchives:pack', { id: 'out', ...request }))

/**
 * The order matters: discarding clears what an earlier archive left under 'in', announcing the
 * upload sets `send`, and unpacking needs the bytes to have arrived.
 */
async function unpack(bytes: Uint8Array): Promise<UnpackedFolder[]> {
  await call('workspaceArchives:discard', { id: 'in' })
  await call('workspaceArchives:upload', { id: 'in', size: bytes.length })
  await send(bytes)
  return call('workspaceArchives:unpack', { id: 'in' })
}

/**
 * Rows come as arrays of values, so flattening them gives the plain names, in the order in which
 * `make` added them here.
 */
const names = async (slug: string) => (await run(slug, 'SELECT name FROM workspaces')).rows.flat()
/**
 * With `keepsLocations` a relocated workspace goes back to the folder it was moved to; without it,
 * it lands under data/workspaces.
 */
const restore = (folders: string[], keepsLocations = false) => call('workspaceArchives:replaceAll', { id: 'in', folders, keepsLocations })

it('packs databases that are in use, and puts them in the place of all that exist', async () => {
  await make('default', 'first')
  await make('away', 'elsewhere')
  const parentPath = join(userDataPath, 'disk')
  await call('workspaceStorage:relocate', { slug: 'away', parentPath })
  // Reading opens the database at its new place, so it is in use while it is packed.
  await names('away')
  const archive = await pack()
  writeFileSync(join(userDataPath, 'a.zip'), archive)
  // Other programs can read the archive, too.
  expect(execFileSync('unzip', ['-Z1', join(userDataPath, 'a.zip')], { encoding: 'utf8' }).trim().split('\n').sort()).toEqual(['away/attachments/a', 'away/vorn.cloud.db', 'default/attachments/a', 'default/vorn.cloud.db'])

  // Both changes come after the archive was made. The restore has to undo the first and remove the
  // second workspace altogether.
  await make('default', 'later')
  await make('new', 'new')
  // The workspace's folder on the disk has been emptied since.
  rmSync(join(parentPath, 'away'), { recursive: true })
  // An empty folder at the destination does not stand in the way. The next test puts a file into
  // it, and there the restore fails.
  mkdirSync(join(parentPath, 'away'))
  expect(await unpack(archive)).toMatchObject([{ name: 'away', database: { isSound: true } }, { name: 'default', database: { workspaces: [{ id: 'id-default' }] } }])
  await restore(['away', 'default'], true)
  expect(await names('default')).toEqual(['first'])
  expect(await names('away')).toEqual(['elsewhere'])
  expect(readFileSync(join(parentPath, 'away/attachments/a'), 'utf8')).toBe('elsewhere')
  // Nothing but the workspace may remain beside it, so folders used while moving have to be gone
  // as well.
  expect(readdirSync(parentPath)).toEqual(['away'])
  expect(readdirSync(join(userDataPath, 'data/workspaces'))).toEqual(['default'])
  // 'default' and 'away' come back from the archive, so 'new' is the one workspace whose data
  // other areas must forget.
  expect(forgotten.mock.calls).toEqual([['new']])

  await unpack(archive)
  // The same archive without locations: 'away' moves home and its former place on the disk is
  // emptied.
  await restore(['away', 'default'])
  expect(readdirSync(join(userDataPath, 'data/workspaces')).sort()).toEqual(['away', 'default'])
  expect(readdirSync(parentPath)).toEqual([])
})

it('leaves everything as it was when a restore fails', async () => {
  await make('default', 'precious')
  await make('away', 'elsewhere')
  const parentPath = join(userDataPath, 'disk')
  await call('workspaceStorage:relocate', { slug: 'away', parentPath })
  await unpack(await pack())
  await make('default', 'newer')
  // The folder now holds a file of the user's instead of the workspace, and must stay.
  rmSync(join(parentPath, 'away'), { recursive: true })
  mkdirSync(join(parentPath, 'away'))
  writeFileSync(join(parentPath, 'away/photo'), '')
  // 'default' is listed first and could be replaced without trouble, so the failure of 'away'
  // shows whether earlier steps are taken back.
  await expect(restore(['default', 'away'], true)).rejects.toThrow('Workspace destination already exists')
  // The archive holds 'precious' alone. Finding 'newer' too proves that the database from before
  // the restore is in place.
  expect(await names('default')).toEqual(['precious', 'newer'])
})

it('backs up and restores without a workspace whose disk is away, and leaves that one alone', async () => {
  await make('default', 'home')
  await make('away', 'elsewhere')
  const parentPath = join(userDataPath, 'disk')
  await call('workspaceStorage:relocate', { slug: 'away', parentPath })
  // Renaming the parent folder imitates a disk that was unplugged: the recorded location stays,
  // but nothing is there.
  renameSync(parentPath, `${parentPath}-unplugged`)
  // Packing fails instead of silently leaving the workspace out. The caller has to name it in
  // `without` to go on.
  await expect(pack()).rejects.toThrow(`Workspace location is unavailable: ${join(parentPath, 'away')}`)
  expect(await call('workspaceStorage:unavailable')).toEqual([{ slug: 'away', folder: join(parentPath, 'away') }])
  const archive = await pack({ without: ['away'] })
  await make('default', 'later')
  expect(await unpack(archive)).toMatchObject([{ name: 'default' }])
  await restore(['default'])
  expect(await names('default')).toEqual(['home'])
  // The restore replaced 'default' but did not reach for the workspace that was away; its database
  // is still there.
  expect(readdirSync(`${parentPath}-unplugged/away`)).toContain('vorn.cloud.db')
})

it('takes a workspace along that lies behind a link, and tells where it stays when all are cleared', async () => {
  for (const slug of ['default', 'linked'])
    await make(slug, slug)
  const [folder, disk] = [join(userDataPath, 'data/workspaces/linked'), join(userDataPath, 'disk')]
  renameSync(folder, disk)
  // The workspace is now a link among the workspaces, with its files elsewhere. This differs from
  // relocating it through the channel, where the app itself records the place.
  symlinkSync(disk, folder)
  const archive = await pack()
  expect(await unpack(archive)).toMatchObject([{ name: 'default' }, { name: 'linked', database: { isSound: true } }])
  renameSync(disk, `${disk}-unplugged`)
  // With its target gone, the workspace is reported by the path of the link, not by the place it
  // leads to.
  expect(await call('workspaceStorage:unavailable')).toEqual([{ slug: 'linked', folder }])
  renameSync(`${disk}-unplugged`, disk)
  // Clearing does not delete the folder behind the link. It is returned in `remains`, so that the
  // user can be told where files are left.
  expect(await call('workspaceStorage:fileDelete', { path: 'workspaces', recursive: true })).toEqual({ success: true, remains: [disk] })

  // A workspace that was deleted while its disk was away is no longer listed as unavailable.
  mkdirSync(dirname(folder), { recursive: true })
  // The target was renamed back above, so this link leads nowhere and counts as a workspace that
  // is away.
  symlinkSync(`${disk}-unplugged`, folder)
  await call('workspaceStorage:fileDelete', { path: 'workspaces/linked', recursive: true })
  expect(await call('workspaceStorage:unavailable')).toEqual([])
})

it('packs nothing that was deleted', async () => {
  await make('default', 'Home')
  // Rows deleted from an fts5 table can leave their words in index segments and free pages. A
  // plain copy of the file could still contain them. The 300 separate inserts below spread the
  // words over many segments.
  await run('default', 'CREATE VIRTUAL TABLE search USING fts5(content)')
  const secrets = Array.from({ length: 300 }, (_, index) => `secretword${index}`)
  for (const secret of secrets)
    await run('default', `INSERT INTO search VALUES ('${secret}')`)
  await run('default', 'DELETE FROM search')
  // This file has the name of a database but is none. It must be carried along unchanged and not
  // make the packing fail.
  await call('workspaceStorage:fileWrite', { path: 'workspaces/default/damaged/vorn.cloud.db', data: 'no database' })
  // The second pack reuses the id 'out' with no discard in between, so a leftover archive must not
  // get in its way.
  await pack()
  await unpack(await pack())
  const folder = join(userDataPath, 'data/archives/in/unpacked/default')
  // Latin-1 turns each byte into one character, so the search covers the raw file and not just
  // what a query would return.
  expect(readFileSync(join(folder, 'vorn.cloud.db'), 'latin1').match(/secretword\d*/g)).toBeNull()
  expect(readFileSync(join(folder, 'damaged/vorn.cloud.db'), 'utf8')).toBe('no database')
})

it('packs copies that were put aside only with all workspaces: they hold what was deleted since', async () => {
  await make('default', 'Home')
  const copies = ['vorn.cloud.db.damaged-1', 'vorn.cloud.db.replaced-1']
  for (const copy of copies)
    await call('workspaceStorage:fileWrite', { path: `workspaces/default/${copy}`, data: 'old' })
  // The pattern wants something after '.db.', so the workspace's own database does not match, but
  // 'vorn.cloud.db.damaged-1' does.
  const packed = async (request?: object) => Object.keys(unzipSync(await pack(request))).filter(name => /\.db\./.test(name)).sort()
  expect(await packed({ slugs: ['default'] })).toEqual([])
  expect(await packed()).toEqual(copies.map(copy => `default/${copy}`))
})

it('takes the user\'s skills along with the default workspace alone', async () => {
  const skill = join(userDataPath, 'skills/mine/SKILL.md')
  mkdirSync(join(skill, '..'), { recursive: true })
  writeFileSync(skill, 'written by hand')
  const askWords = (sql: string) => {
    using words = new DatabaseSync(join(skill, '../words.db'))
    return words.prepare(sql).all()
  }
  // The rows get the numbers 1 to 3, and deleting 'a' leaves 2 and 3. Since the table has no
  // INTEGER PRIMARY KEY, a VACUUM could renumber them to 1 and 2, which the check after the
  // restore would notice.
  askWords('CREATE TABLE words (word)')
  askWords(`INSERT INTO words VALUES ('a'), ('b'), ('c')`)
  askWords(`DELETE FROM words WHERE word = 'a'`)
  await make('default', 'Home')
  await make('work', 'Work')
  const archive = await pack()
  writeFileSync(skill, 'changed later')
  // An archive of 'work' alone unpacks with nothing under 'elsewhere', since the skills go with
  // 'default'.
  await unpack(await pack({ slugs: ['work'] }))
  expect(readdirSync(join(userDataPath, 'data/archives/in/elsewhere'))).toEqual([])
  await unpack(archive)
  await restore(['default', 'work'])
  expect(readFileSync(skill, 'utf8')).toBe('written by hand')
  // The database of a skill keeps its row numbers, which the skill may use.
  expect(askWords('SELECT rowid FROM words')).toEqual([{ rowid: 2 }, { rowid: 3 }])

  // This link lies in the home folder, outside `userDataPath`. Clearing the workspaces has to
  // remove it too, or it would point at a deleted skill.
  const link = join(homedir(), '.claude/skills/mine')
  await call('skills:syncAgentLinks', { enabledSkillIds: ['mine'], skillIds: ['mine'] })
  expect(lstatSync(link).isSymbolicLink()).toBe(true)
  await call('workspaceStorage:fileDelete', { path: 'workspaces', recursive: true })
  expect(existsSync(skill)).toBe(false)
  // `lstatSync` looks at the link itself. `existsSync` would follow it and report false even for a
  // link that was left dangling.
  expect(lstatSync(link, { throwIfNoEntry: false })).toBeUndefined()
})

/**
 * Creates the missing folders on the way and returns the path, so that callers can collect it for
 * later checks.
 */
function write(path: string, text = ''): string {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  return path
}

it('brings the skills of an imported workspace that are missing here, and nothing by which it would pass for whole', async () => {
  const skills = ['mine', 'changed'].map(name => write(join(userDataPath, 'skills', name, 'SKILL.md'), 'from there'))
  await make('default', 'Home')
  // This file is in the source workspace but must be missing from the placed copy, whose folder is
  // listed below.
  write(join(userDataPath, 'data/workspaces/default/vorn.workspace.json'))
  await unpack(await pack({ slugs: ['default'] }))
  // One skill is now missing here and the other differs. Placing brings back the first and leaves
  // the second as it is, unlike a full restore, which overwrites.
  rmSync(dirname(skills[0]!), { recursive: true })
  writeFileSync(skills[1]!, 'from here')
  await call('workspaceArchives:place', { id: 'in', folder: 'default', slug: 'home-2' })
  expect(skills.map(path => readFileSync(path, 'utf8'))).toEqual(['from there', 'from here'])
  expect(readdirSync(join(userDataPath, 'data/workspaces/home-2')).sort()).toEqual(['attachments', 'vorn.cloud.db'])

  // The same from an older disk.
  const older = mkdtempSync(join(homedir(), 'older-'))
  // The copied data folder serves as the older disk. Its 'changed' skill is then set back to 'from
  // there', so that taking it over by mistake would show.
  cpSync(userDataPath, older, { recursive: true })
  rmSync(dirname(skills[0]!), { recursive: true })
  writeFileSync(join(older, 'skills/changed/SKILL.md'), 'from there')
  // Copying from an older disk works only for files that a scan has found, so the scan has to come
  // first.
  await call('lostWorkspaces:scanCustom', { root: older })
  await call('lostWorkspaces:copySurroundings', { path: join(older, 'data/workspaces/default/vorn.cloud.db'), slug: 'home-3' })
  expect(skills.map(path => readFileSync(path, 'utf8'))).toEqual(['from there', 'from here'])
})

it('takes along what agents have written, each with the workspace in which they did', async () => {
  const sessions = join(userDataPath, 'agents/sessions')
  // Each file contains its own relative path, so a file that came back to the wrong place would be
  // noticed.
  const [home, copy, left] = ['claude/talk/plan.md', 'codex/talk-1a/plan.md', 'claude/deleted/notes.md'].map(path => write(join(sessions, path), path)) as [string, string, string]
  for (const slug of ['default', 'copy']) {
    await make(slug, slug)
    await run(slug, 'CREATE TABLE conversationTexts (id, type)')
    // The id is 'Talk' while the folder is 'talk', so the two have to be matched regardless of
    // case. The folder 'deleted' has no row in either workspace.
    await run(slug, `INSERT INTO conversationTexts VALUES ('Talk', 'agentMode')`)
  }
  // The entry '1a' ties the folder 'talk-1a' to the workspace 'copy'. Packing 'default' alone must
  // therefore not bring it.
  write(join(userDataPath, 'data/workspaces/copy/vorn.workspace.json'), JSON.stringify({ extras: { agentFolders: ['1a'] } }))
  // Links as repositories have them. Those that lead out of the folder are left out.
  const links = { 'latest.md': './plan.md', 'deep/up': '../deep', 'later': 'not/there/yet', 'outside': '../talk-2/plan.md' }
  mkdirSync(join(dirname(home), 'deep'))
  for (const [name, target] of Object.entries(links))
    symlinkSync(target, join(dirname(home), name))
  // An absolute link to a file within the same folder. It comes back as the relative 'plan.md', so
  // it still works when the data folder is elsewhere.
  symlinkSync(home, join(dirname(home), 'whole-way'))
  await unpack(await pack({ slugs: ['default'] }))
  expect(readdirSync(join(userDataPath, 'data/archives/in/elsewhere/default'))).toEqual(['agent-files.claude.talk'])

  const archive = await pack()
  await call('workspaceStorage:fileDelete', { path: 'workspaces', recursive: true })
  // Clearing all workspaces also removes the folder of the conversation that belonged to none of
  // them.
  expect(existsSync(sessions)).toBe(false)
  // A restore does not write over the files of a conversation that no workspace has.
  write(left, 'written since')
  await unpack(archive)
  await restore(['default', 'copy'])
  expect([home, copy, left].map(path => readFileSync(path, 'utf8'))).toEqual(['claude/talk/plan.md', 'codex/talk-1a/plan.md', 'written since'])
  // A missing link gives undefined here instead of an error. 'later' must survive although its
  // target does not exist, because it stays within the folder.
  const found = [...Object.keys(links), 'whole-way'].map(name => join(dirname(home), name)).map(path => lstatSync(path, { throwIfNoEntry: false }) && readlinkSync(path))
  expect(found).toEqual(['./plan.md', '../deep', 'not/there/yet', undefined, 'plan.md'])
})

it('makes no link of an archive that leads out of its folder', async () => {
  await make('default', 'mine')
  const files: Zippable = unzipSync(await pack({ slugs: ['default'] }))
  // Builds a ZIP entry for a symbolic link: its content is the target, and system 3 means that the
  // upper 16 bits of the attributes hold a Unix mode. 0o120777 is a link with all permissions.
  // Multiplying by 2 ** 16 keeps the number positive, where a shift by 16 would make it negative.
  const link = (target: string): Zippable[string] => [new TextEncoder().encode(target), { os: 3, attrs: 0o120777 * 2 ** 16 }]
  const folder = 'default/elsewhere/agent-files.claude.talk'
  // The second link is the subtle one. Read as text, 'deep/in/a/../../../secret' is 'secret' in
  // the same folder. Followed on the disk, 'a' leads to 'deep', and three steps up from there end
  // outside. 'd' leads to the workspace's database, and 'f' leaves the archive's root and comes
  // back in by name.
  Object.assign(files, { [`${folder}/deep/in/a`]: link('..'), [`${folder}/b`]: link('deep/in/a/../../../secret'), [`${folder}/c`]: link('/etc/passwd'), [`${folder}/d`]: link('../../vorn.cloud.db'), [`${folder}/f`]: link(`../../../../../${folder}/deep`), 'default/attachments/e': link('../vorn.cloud.db') })
  await unpack(zipSync(files))
  await call('workspaceArchives:place', { id: 'in', folder: 'default', slug: 'theirs' })
  const place = join(userDataPath, 'agents/sessions/claude/talk')
  expect(readdirSync(place).sort()).toEqual(['b', 'deep'])
  // 'b' is written with its shortened target, so it no longer passes through 'a' and stays in the
  // folder.
  expect([readlinkSync(join(place, 'deep/in/a')), readlinkSync(join(place, 'b'))]).toEqual(['..', 'secret'])
  // Outside the agents' folders a link is not recreated: the attachment becomes a plain file
  // containing the text of the target.
  expect(readFileSync(join(userDataPath, 'data/workspaces/theirs/attachments/e'), 'utf8')).toBe('../vorn.cloud.db')
})

it('brings nothing that would run or be loaded in the folders of other conversations and skills', async () => {
  await make('default', 'mine')
  const files = unzipSync(await pack({ slugs: ['default'] }))
  // The dots in the names stand for folders, so 'agent-files.claude.HEAD' would land beside the
  // conversations. Git and Node look into parent folders for repositories, settings and modules,
  // so such entries would affect the neighbours too. Only the first path and 'skills/theirs' are
  // ordinary content.
  const arriving = ['agent-files.claude.talk/plan.md', 'agent-files.claude.HEAD', 'agent-files.claude.config', 'agent-files.claude.node_modules/a/index.js', 'agent-files.node_modules.a/index.js', 'skills/theirs/SKILL.md', 'skills/config', 'skills/.git/config', 'skills/node_modules/a/index.js']
  for (const path of arriving)
    files[`default/elsewhere/${path}`] = new TextEncoder().encode('theirs')
  await unpack(zipSync(files))
  await call('workspaceArchives:place', { id: 'in', folder: 'default', slug: 'theirs' })
  const found = ['agents/sessions', 'agents/sessions/claude', 'skills'].map(folder => readdirSync(join(userDataPath, folder)))
  expect(found).toEqual([['claude'], ['talk'], ['theirs']])
})

// /dev/shm is a file system of its own on Linux, so files cannot simply be renamed between it and
// the home folder; they have to be copied across. Where it does not exist, the test is skipped.
it.skipIf(!existsSync('/dev/shm'))('brings what lies on another disk back to it', async () => {
  const disk = mkdtempSync('/dev/shm/archives-')
  // This folder lies outside the data folder and in memory, so it is removed even if the test
  // fails.
  onTestFinished(() => rmSync(disk, { recursive: true }))
  symlinkSync(join(disk, 'skills'), join(userDataPath, 'skills'))
  const skill = write(join(disk, 'skills/mine/SKILL.md'), 'of then')
  await make('default', 'Home')
  const archive = await pack()
  writeFileSync(skill, 'of today')
  // A killed process leaves such a folder behind.
  mkdirSync(join(disk, '.skills.vorn-moving-1'))
  await unpack(archive)
  // A folder where the restore wants to write its temporary file makes that step fail with EISDIR,
  // after the skills may already have been brought over to the other disk.
  const obstacle = join(userDataPath, 'data/replacement.json.tmp')
  mkdirSync(obstacle)
  await expect(restore(['default'])).rejects.toThrow('EISDIR')
  rmSync(obstacle, { recursive: true })
  // The failed restore left today's skill in place and no helper folders on the disk, and the one
  // of the killed process is gone too.
  expect([readdirSync(disk), readFileSync(skill, 'utf8')]).toEqual([['skills'], 'of today'])
  await unpack(archive)
  await restore(['default'])
  expect([readdirSync(disk), readFileSync(skill, 'utf8')]).toEqual([['skills'], 'of then'])

  await unpack(archive)
  rmSync(dirname(skill), { recursive: true })
  // Placing a single workspace has to cross the disks as well, here to bring the skill that was
  // just deleted.
  await call('workspaceArchives:place', { id: 'in', folder: 'default', slug: 'copy' })
  expect([readdirSync(join(disk, 'skills')), readFileSync(skill, 'utf8')]).toEqual([['mine'], 'of then'])
})

it('goes on with a restore that was cut off, and touches nothing again afterwards', async () => {
  await make('default', 'old')
  const data = join(userDataPath, 'data')
  const [workspaces, aside, staged] = [join(data, 'workspaces'), join(data, '.replaced-x'), join(data, 'archives/in/unpacked/default')]
  await unpack(await pack())
  await make('default', 'newer')
  // The disk as it is between two steps of a restore.
  renameSync(workspaces, aside)
  // The record lists both moves, though the first has already happened above. Going on must accept
  // that 'workspaces' is no longer at its old place, then move the unpacked folder in and delete
  // what `remains` names.
  writeFileSync(join(data, 'replacement.json'), JSON.stringify({ moves: [{ from: workspaces, to: aside }, { from: staged, to: join(workspaces, 'default') }], locations: {}, remains: [aside] }))
  start()
  expect(await names('default')).toEqual(['old'])
  // Both the record and the folder put aside match this pattern, so an empty list means that
  // nothing is left to repeat.
  expect(readdirSync(data).filter(name => /replace/.test(name))).toEqual([])
  await make('default', 'today')
  // Had the record survived, this start would carry out the moves again and lose 'today'.
  start()
  expect(await names('default')).toEqual(['old', 'today'])
})

it('takes the knowledge stacks of a workspace along, and brings them back to where they are searched', async () => {
  // This client brings its own data folder, so the helpers above, which use the shared `call`, do
  // not apply here.
  const knowledge = openKnowledge()
  const { call, userDataPath } = knowledge
  const files = join(userDataPath, 'data.ks/files')
  const search = (workspaceSlug: string) => knowledge.store('search', { workspaceSlug, searchType: 'hybrid', queryText: 'ferry', queryEmbedding: Float32Array.from([1, 0]), matchCount: 5 })
  await call('workspaceStorage:dirCreate', { path: 'workspaces/work' })
  await call('workspaceStorage:dbQuery', { dbPath: 'workspaces/work/vorn.cloud.db', sql: 'CREATE TABLE a (x)', method: 'run' })
  await compose(knowledge, 'a', [['The ferry leaves at nine', [1, 0]]], { workspaceSlug: 'work' })
  // Composed and deleted again, so that its text may linger in the file of the stack. The check
  // for 'secret' after the restore looks for it.
  await compose(knowledge, 'gone', [['A secret harbour', [0, 1]]], { workspaceSlug: 'work' })
  await knowledge.store('deleteChunksByItemId', { workspaceSlug: 'work', itemId: 'gone' })
  // This stack is known to the workspace's database but has no index. Its copied files have to be
  // found through this table.
  for (const sql of ['CREATE TABLE knowledgeStacks (id)', `INSERT INTO knowledgeStacks VALUES ('never-composed')`])
    await call('workspaceStorage:dbQuery', { dbPath: 'workspaces/work/vorn.cloud.db', sql, method: 'run' })
  // Files that were copied when the workspace had another name, and when another workspace had this name.
  for (const copies of ['former/s', 'former/never-composed', 'work/of-another']) {
    // The first two folders bear another workspace's name but hold files of stacks that 'work'
    // has, so they are packed. The third bears the name 'work' but belongs to no stack of it and
    // is left out.
    mkdirSync(join(files, copies), { recursive: true })
    writeFileSync(join(files, copies, 'page.md'), 'page')
  }
  // macOS adds this file when the user looks into a folder.
  for (const folder of [files, join(userDataPath, 'data.ks/dbs')])
    writeFileSync(join(folder, '.DS_Store'), '')

  await call('workspaceArchives:pack', { id: 'out' })
  // Places the finished archive directly where an upload would have put it, since the same archive
  // is unpacked twice.
  const unpack = async () => {
    await call('workspaceArchives:discard', { id: 'in' })
    cpSync(join(userDataPath, 'data/archives/out/archive.zip'), join(userDataPath, 'data/archives/in/archive.zip'))
    await call('workspaceArchives:unpack', { id: 'in' })
  }
  // Added after packing. The search below finds the first text alone, so the restore replaced the
  // index and did not merge into it.
  await compose(knowledge, 'b', [['Another ferry', [1, 0]]], { workspaceSlug: 'work' })
  await unpack()
  expect(readdirSync(join(userDataPath, 'data/archives/in/elsewhere/work')).filter(name => name.startsWith('knowledge-files')).sort()).toEqual(['knowledge-files.former.never-composed', 'knowledge-files.former.s'])
  await call('workspaceArchives:replaceAll', { id: 'in', folders: ['work'], keepsLocations: false })
  expect(readFileSync(join(userDataPath, 'data.ks/dbs/work/s.db')).includes('secret')).toBe(false)
  expect(await search('work')).toMatchObject([{ chunkText: 'The ferry leaves at nine' }])

  await call('workspaceStorage:fileDelete', { path: 'workspaces', recursive: true })
  expect(existsSync(join(files, 'former/s'))).toBe(false)
  await unpack()
  // The index is searched under the new slug 'copy', while the copied files return to 'former/s',
  // the folder name they had when they were packed.
  await call('workspaceArchives:place', { id: 'in', folder: 'work', slug: 'copy' })
  expect(await search('copy')).toMatchObject([{ chunkText: 'The ferry leaves at nine' }])
  expect(readFileSync(join(files, 'former/s/page.md'), 'utf8')).toBe('page')
  // Knowledge files go to their own places and must not end up in the workspace's folder.
  expect(readdirSync(join(userDataPath, 'data/workspaces/copy'))).toEqual(['vorn.cloud.db'])
})

it('brings attachments and knowledge stacks along with a database that is found on an older disk', async () => {
  const older = openKnowledge()
  await older.call('workspaceStorage:fileWrite', { path: 'workspaces/work/attachments/a', data: 'letter' })
  await older.call('workspaceStorage:dbQuery', { dbPath: 'workspaces/work/vorn.cloud.db', sql: 'CREATE TABLE a (x)', method: 'run' })
  await compose(older, 'a', [['The ferry leaves at nine', [1, 0]]], { workspaceSlug: 'work' })
  // The older client is stopped before its files are read by another one.
  await older.stop()

  const { call, store, userDataPath } = openKnowledge()
  const request = { path: join(older.userDataPath, 'data/workspaces/work/vorn.cloud.db'), slug: 'found' }
  // A path is refused until a scan has found it, even though the file exists.
  await expect(call('lostWorkspaces:copySurroundings', request)).rejects.toThrow('Invalid workspace file path')
  await call('lostWorkspaces:scanCustom', { root: older.userDataPath })
  await call('lostWorkspaces:copySurroundings', request)
  expect(readFileSync(join(userDataPath, 'data/workspaces/found/attachments/a'), 'utf8')).toBe('letter')
  expect(await store('search', { workspaceSlug: 'found', searchType: 'hybrid', queryText: 'ferry', queryEmbedding: Float32Array.from([1, 0]), matchCount: 5 })).toMatchObject([{ chunkText: 'The ferry leaves at nine' }])
})

it('refuses damaged archives and those that reach outside', async () => {
  // The repeated text makes the file entries long enough for the damage below to fall inside the
  // archive's content.
  await make('default', 'a text that is long enough '.repeat(50))
  const archive = await pack()
  const broken = Uint8Array.from(archive)
  // Overwrites the 40 bytes from 80 to 119 and leaves the length as it was, so this damage does
  // not show in the size.
  broken.fill(7, 80, 120)
  // A ZIP file is read from its end. Cutting off 40 bytes removes the closing record, and dropping
  // the first 100 shifts the offsets that it refers to. Files of 5 and 0 bytes are too short to be
  // an archive at all.
  for (const bytes of [archive.subarray(0, archive.length - 40), archive.subarray(100), broken, new Uint8Array(5), new Uint8Array(0)])
    await expect(unpack(bytes)).rejects.toThrow('The archive is damaged or no ZIP file')
  // The new name must be as long as the old one, 21 characters, so that the lengths and offsets in
  // the archive stay valid. Replacing each occurrence changes the entry and the directory alike,
  // and Latin-1 keeps the other bytes as they are.
  const evil = Buffer.from(Buffer.from(archive).toString('latin1').replaceAll('default/attachments/a', '../../../../../../evil'.slice(0, 21)), 'latin1')
  await expect(unpack(evil)).rejects.toThrow('cannot be unpacked')
  expect(await names('default')).toHaveLength(1)
  // The announced size alone is enough for the refusal; no bytes are sent.
  await expect(call('workspaceArchives:upload', { id: 'in', size: 1e18 })).rejects.toThrow('not enough free space')
})

it('runs nothing that the schema of an archive brings', async () => {
  // The recursion has no end, so a view or trigger with this query would never return. That the
  // test finishes at all shows that none of them was run.
  const endless = 'WITH RECURSIVE n(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n) SELECT count(*) AS id FROM n'
  await make('default', 'Home')
  await run('default', 'CREATE TABLE notes (text)')
  // The name contains a space and double quotes, so removing the trigger takes proper quoting.
  await run('default', `CREATE TRIGGER "a ""trap""" AFTER INSERT ON notes BEGIN ${endless}; END`)
  await run('default', 'DROP TABLE workspaces')
  await run('default', `CREATE VIEW workspaces AS ${endless}`)
  const folder = mkdtempSync(join(homedir(), 'found-'))
  const path = join(folder, 'found.db')
  writeFileSync(path, (await call('workspaceStorage:dbExport', { dbPath: 'workspaces/default/vorn.cloud.db' })).data)
  // SQLite reserves names that begin with 'sqlite_' and refuses to create or drop them in the
  // usual way. The view is therefore made as 'other' and then renamed directly in the schema.
  forge(path, `CREATE VIEW other AS ${endless}; UPDATE sqlite_schema SET name = 'sqlite_x', tbl_name = 'sqlite_x', sql = replace(sql, 'other', 'sqlite_x') WHERE name = 'other'`)
  // 'workspaces' is a view here and is not read, so the list is empty although the database is
  // sound.
  expect(await unpack(zipSync({ 'default/vorn.cloud.db': readFileSync(path) }))).toEqual([{ name: 'default', database: { isSound: true, schemaTime: 0, workspaces: [] } }])
  await call('workspaceArchives:place', { id: 'in', folder: 'default', slug: 'copy' })
  // Would start the endless trigger if it had come along with the copy.
  await run('copy', `INSERT INTO notes VALUES ('a')`)

  expect(await call('lostWorkspaces:scanCustom', { root: folder })).toMatchObject([{ path, workspaces: [] }])
  using db = new DatabaseSync(':memory:')
  db.deserialize(await call('lostWorkspaces:readFile', { path }))
  // The table is all that is left of the schema: trigger and views are gone from the bytes handed
  // to the page.
  expect(db.prepare('SELECT name FROM sqlite_schema').all()).toMatchObject([{ name: 'notes' }])
})

it('takes in no name that would hold up the page at each start', async () => {
  await make('default', 'a'.repeat(200_000))
  // UNIQUE and REFERENCES compute nothing, so the table is accepted, also with quotes in its name.
  await run('default', 'CREATE TABLE "a ""b""" (title UNIQUE REFERENCES workspaces (name))')
  // The 200,000 characters are cut to 10,000, which bounds what a single name can bring.
  expect(await unpack(await pack())).toMatchObject([{ database: { workspaces: [{ name: 'a'.repeat(10_000) }] } }])
})

// Each row has a description and SQL that `forge` runs on an exported database. Some hide the
// check from a simple reading of the text. In the one with '\r', SQLite ends a comment at the line
// feed, not at the carriage return. Whoever ended it earlier would take the first apostrophe for
// the start of a text that swallows the CHECK up to the second one. The last two rows alter the
// schema's own entries after the table was created.
it.each([
  ['a check', 'CREATE TABLE rules (x CHECK (instr(zeroblob(500000000), x) = 0))'],
  ['a computed column', 'CREATE TABLE rules (x, y AS (hex(x)))'],
  ['a computed default', 'CREATE TABLE rules (x DEFAULT -- 1\n(randomblob(500000000)))'],
  ['a check between quotes of several kinds', `CREATE TABLE rules ([a'], "b--", x CHECK (hex(x)), \`c'\`)`],
  ['a check behind a comment that seems to end before it does', `CREATE TABLE rules (a, -- \r '\n x CHECK (hex(x)) -- '\n)`],
  ['an index of something computed', 'CREATE INDEX rules ON workspaces (hex(name))'],
  ['an index that looks through texts', `CREATE INDEX rules ON workspaces (name) WHERE name LIKE '%aab'`],
  ['an index of what texts are like', `CREATE INDEX rules ON workspaces (name LIKE '%aab')`],
  ['a check behind a very long text', `CREATE TABLE rules (x DEFAULT '${'a'.repeat(2e7)}' CHECK (hex(x)))`],
  ['a check in a table of another type', `CREATE TABLE rules (x CHECK (hex(x))); UPDATE sqlite_schema SET type = 'TABLE' WHERE name = 'rules'`],
  ['a check written in bytes', `CREATE TABLE rules (x CHECK (hex(x))); UPDATE sqlite_schema SET sql = CAST(sql AS BLOB) WHERE name = 'rules'`],
])('refuses a database that brings %s', async (_, sql) => {
  await make('default', 'Home')
  const path = join(mkdtempSync(join(homedir(), 'found-')), 'found.db')
  writeFileSync(path, (await call('workspaceStorage:dbExport', { dbPath: 'workspaces/default/vorn.cloud.db' })).data)
  forge(path, sql)
  await expect(unpack(zipSync({ 'default/vorn.cloud.db': readFileSync(path) }))).rejects.toThrow('commands that would run by themselves')
  // A scan still lists the file, but without reading workspaces from it. Fetching its content
  // fails as unpacking does.
  expect(await call('lostWorkspaces:scanCustom', { root: dirname(path) })).toMatchObject([{ path, workspaces: [] }])
  await expect(call('lostWorkspaces:readFile', { path })).rejects.toThrow('commands that would run by themselves')
})

it('takes in a database whose defaults are plain, however they are written', async () => {
  await make('default', 'Home')
  // Contains what could be mistaken for a computed column or an open quote: a column named 'as'
  // before a bracket, apostrophes and quotes within comments, and 'as (it) is' as a text. Defaults
  // that take the current time are accepted, unlike the one with randomblob above.
  await run('default', `CREATE TABLE plain (
    "as" DEFAULT (CURRENT_TIMESTAMP), -- it's the same as a check
    at DEFAULT (strftime('%Y-%m-%d', 'now')), /* "generated */ note DEFAULT 'as (it) is', amount DEFAULT -1)`)
  expect(await unpack(await pack())).toMatchObject([{ database: { workspaces: [{ name: 'Home' }] } }])
})

it('finds databases by what they hold, and reads only where it has searched', async () => {
  await make('default', 'Home')
  const folder = mkdtempSync(join(homedir(), 'found-'))
  const { data } = await call('workspaceStorage:dbExport', { dbPath: 'workspaces/default/vorn.cloud.db' })
  mkdirSync(join(folder, 'deep'))
  // The file name says nothing of a database, so it can be found only by its content. The empty
  // file, the one with just the first letters of a header, and the link to the data folder must
  // yield nothing.
  writeFileSync(join(folder, 'deep/x.bin'), data)
  writeFileSync(join(folder, 'empty'), '')
  writeFileSync(join(folder, 'text'), 'SQLite')
  symlinkSync(join(userDataPath, 'data'), join(folder, 'link'))
  const path = join(folder, 'deep/x.bin')
  await expect(call('lostWorkspaces:readFile', { path })).rejects.toThrow('Invalid workspace file path')
  const found: LostWorkspaceFile[] = await call('lostWorkspaces:scanCustom', { root: folder })
  expect(found).toMatchObject([{ path, size: data.length, hasVornMarkers: true, workspaces: [{ id: 'id-default', name: 'Home' }] }])
  // Reading the database must not leave journal files beside it on a disk that belongs to the
  // user.
  expect(readdirSync(join(folder, 'deep'))).toEqual(['x.bin'])
  expect(Buffer.compare(await call('lostWorkspaces:readFile', { path }), data)).toBe(0)
  await expect(call('lostWorkspaces:readFile', { path: `${folder}/../x` })).rejects.toThrow('Invalid workspace file path')

  // The database in use is not lost, but one that was put aside as damaged is.
  cpSync(path, join(userDataPath, 'data/workspaces/default/vorn.cloud.db.damaged-1'))
  // A scan without a root finds the copy put aside but leaves out the workspace's current database
  // next to it.
  expect((await call('lostWorkspaces:scan')).map((file: LostWorkspaceFile) => file.path)).toEqual([join(userDataPath, 'data/workspaces/default/vorn.cloud.db.damaged-1')])
})
