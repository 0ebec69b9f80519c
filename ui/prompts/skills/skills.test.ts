import type { StandIn } from '#test/world/standIn.ts'
import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import type { WorkspaceRow } from '#ui/data/schema/schema.ts'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createPinia, setActivePinia } from 'pinia'
import { beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { overrideAddresses } from '#shared/addresses.ts'
import { openSkills } from '#test/desktop/skillsClient.ts'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { startGitHub } from '#test/world/gitHub.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { DEFAULT_SKILL_ORPHANAGE_FOLDER_ID as MISC } from '#ui/data/folders.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { describeGitHubApiError, discoverRepoSkills, parseGitHubRepoInput } from './hub/gitHubSkills.ts'
import { toSkillRepo, useSkillReposStore } from './hub/skillReposStore.ts'
import { useRepoImport } from './hub/useRepoImport.ts'
import { syncSkillLinks } from './store/installedSkills.ts'
import { useSkillsStore } from './store/skillsStore.ts'

/**
 * Calls of vi.mock are moved above the imports, so what their factories use has to be hoisted with
 * them.
 */
const page = vi.hoisted(() => ({ sendAndReceive: undefined as unknown, otherWorkspace: undefined as WorkspaceDatabase | undefined }))
// Hands over page.otherWorkspace whichever workspace is asked for, so a test that reaches this
// must set it first.
vi.mock('#ui/data/exchange/withWorkspaceDatabase.ts', () => ({ withWorkspaceDatabase: (_: unknown, work: (db: WorkspaceDatabase) => unknown) => work(page.otherWorkspace!) }))
// The rest of the module stays real. As the API is the page object itself, assigning
// page.sendAndReceive takes effect at once, also for stores that already exist.
vi.mock('#ui/core/desktop.ts', async original => ({ ...await original<object>(), isRunningAsApp: true, requireDesktopApi: () => page }))
vi.mock('#registries/skillRepositories.ts', () => ({ builtInSkillRepositories: ['acme/agent-skills', 'busy/skills'] }))

let desktop: ReturnType<typeof openSkills>
let gitHub: StandIn
/**
 * existsSync follows links, so a link whose target is gone counts as not linked.
 */
const isLinked = (skillId: string) => existsSync(join(desktop.home, '.claude/skills', skillId))
const text = { description: 'For tests', instructions: 'Do it' }

beforeAll(async () => {
  gitHub = await startGitHub()
  overrideAddresses({ gitHubApi: gitHub.address, gitHubFiles: gitHub.address })
  // Vitest runs a function returned from beforeAll or beforeEach as the clean-up.
  return gitHub.stop
})
beforeEach(async () => {
  for (const level of ['debug', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  desktop = openSkills()
  page.sendAndReceive = desktop.ask
  await openTestWorkspaceDb()
  // Without a new Pinia the stores would still hold the skills and folders of the test before.
  setActivePinia(createPinia())
  return desktop.remove
})

describe('skills of a workspace', () => {
  it('start disabled in "Misc" when they came by other ways, and enabled when they are made here', async () => {
    const store = useSkillsStore()
    // Written past the store, as another program would do it, so the store learns of it from
    // loadSkills.
    mkdirSync(join(desktop.skillsFolder, 'by-hand'), { recursive: true })
    writeFileSync(join(desktop.skillsFolder, 'by-hand', 'SKILL.md'), '---\nname: by-hand\ndescription: a < b & c\nlicense: MIT\n---\nOld')
    await Result.orThrow(store.loadSkills())
    expect(store.findSkill('by-hand')).toMatchObject({ isEnabled: false, folderId: MISC, tags: [] })
    expect(store.folders).toMatchObject([{ id: MISC, name: 'Misc' }])
    expect(store.getEnabledSkillsXml()).toBeUndefined()

    const folder = (await store.saveFolder({ name: 'Mine' })).unwrap()
    await Result.orThrow(store.createSkill({ name: 'mine', ...text, folderId: folder.id }))
    // A name is taken for the whole library: leaving out the folder does not make it free.
    expect((await store.createSkill({ name: 'mine', ...text })).isErr).toBe(true)
    // The copy keeps the license line of its source but gets its own name, description and
    // instructions.
    await Result.orThrow(store.createSkill({ name: 'copy', ...text, copyOf: 'by-hand' }))
    expect(readFileSync(join(desktop.skillsFolder, 'copy', 'SKILL.md'), 'utf8')).toBe('---\nname: copy\ndescription: For tests\nlicense: MIT\n---\n\nDo it\n')
    // The copy would otherwise be listed as a second enabled skill in the XML below.
    await Result.orThrow(store.deleteSkills(['copy']))
    expect(isLinked('mine')).toBe(true)
    await Result.orThrow(store.toggleSkillEnabled('mine', false))
    expect(isLinked('mine')).toBe(false)
    await Result.orThrow(store.toggleSkillEnabled('by-hand', true))
    // Filed in two steps to show that setting the folder leaves the tags alone; both are checked
    // after the restart.
    await Result.orThrow(store.fileSkill('by-hand', { tags: ['a'] }))
    await Result.orThrow(store.fileSkill('by-hand', { folderId: folder.id }))
    await Result.orThrow(store.updateSkill('by-hand', { description: 'a < b & d', instructions: 'New' }))
    // The file holds < and & as they were typed. They are escaped in the XML further down, not
    // here.
    expect(readFileSync(join(desktop.skillsFolder, 'by-hand', 'SKILL.md'), 'utf8')).toBe('---\nname: by-hand\ndescription: a < b & d\nlicense: MIT\n---\n\nNew\n')

    // The same desktop folder and database with empty stores.
    setActivePinia(createPinia())
    const later = useSkillsStore()
    await later.loadSkills()
    expect(later.findSkill('by-hand')).toMatchObject({ isEnabled: true, folderId: folder.id, tags: ['a'], meta: { description: 'a < b & d' } })
    expect(later.findSkill('mine')?.isEnabled).toBe(false)
    // One skill is enabled, yet this agent gets no list, while the one below does. "mine" is
    // missing there because it was switched off.
    expect(later.getEnabledSkillsXml({ agentId: 'claude' })).toBeUndefined()
    expect(later.getEnabledSkillsXml({ agentId: 'local:x' })).toBe(`<available_skills>
  <skill>
    <name>by-hand</name>
    <description>a &lt; b &amp; d</description>
    <location>${join(desktop.skillsFolder, 'by-hand', 'SKILL.md')}</location>
  </skill>
</available_skills>`)
  })

  it('are linked by the switches of the workspace that is open', async () => {
    const store = useSkillsStore()
    await Result.orThrow(store.createSkill({ name: 'mine', ...text }))
    // In the new database no skill has been switched on, but the folder of skills is the same. The
    // link made for the first workspace therefore has to go.
    await openTestWorkspaceDb()
    await syncSkillLinks()
    expect(isLinked('mine')).toBe(false)
  })

  it('go with their folder, and stay with it when one cannot be deleted', async () => {
    const store = useSkillsStore()
    const folder = (await store.saveFolder({ name: 'Mine' })).unwrap()
    for (const name of ['a', 'b'])
      await Result.orThrow(store.createSkill({ name, ...text, folderId: folder.id }))
    // Refuses to delete "b" and passes anything else on, so "a" is really deleted before the
    // folder fails.
    page.sendAndReceive = async (channel: 'skills:delete', request: { skillId: string }) => channel === 'skills:delete' && request.skillId === 'b' ? { status: 500, message: 'in use' } : desktop.ask(channel, request)
    expect((await store.deleteFolder(folder.id)).isErr).toBe(true)
    // "a" is gone, "b" is still in its folder, and both folders, "Mine" and "Misc", remain.
    expect([store.findSkill('a'), store.findSkill('b')?.folderId, store.folders.length]).toEqual([undefined, folder.id, 2])
    expect(isLinked('b')).toBe(true)
    // With the real answers back, a second try has to finish what the first one left.
    page.sendAndReceive = desktop.ask
    await Result.orThrow(store.deleteFolder(folder.id))
    expect(store.folders.map(({ id }) => id)).toEqual([MISC])
    expect(readdirSync(desktop.skillsFolder)).not.toContain('b')
    // A name of blanks is as good as none.
    expect((await store.saveFolder({ name: ' ' })).isErr).toBe(true)
  })

  it('are switched on in no other workspace when others come under their names', async () => {
    const store = useSkillsStore()
    const names = ['kept', 'gone']
    for (const name of names)
      await Result.orThrow(store.createSkill({ name, ...text }))
    // The first database, in which both skills are switched on, becomes the other workspace before
    // a new one is opened.
    page.otherWorkspace = getWorkspaceDb()
    await openTestWorkspaceDb()
    useWorkspacesStore().workspaces = [{ id: 'other', name: 'Other', slug: 'other' } as WorkspaceRow]
    // If the other workspace kept its entry, a later skill named "gone" would be switched on there
    // without being asked for.
    await Result.orThrow(store.deleteSkills(['gone']))
    // The other workspace may be cleaned up after deleteSkills has answered, hence the waiting.
    // "kept" must still be there: just the deleted skill is forgotten.
    await vi.waitFor(async () => expect((await page.otherWorkspace!.query.schemaSkillPreferences.findMany()).map(({ skillId }) => skillId)).toEqual(['kept']))
  })
})

describe('repositories with skills', () => {
  // Blanks, a closing slash, ".git" and a path below the repository are tolerated. The host has to
  // match as a whole: one that merely begins with github.com is refused.
  it.each([
    ['acme/skills/', 'acme/skills'],
    [' https://github.com/acme/skills/tree/main/a ', 'acme/skills'],
    ['github.com/acme/skills.git', 'acme/skills'],
    ['https://github.com/acme', undefined],
    ['https://example.com/acme/skills', undefined],
    ['https://github.com.example.com/acme/skills', undefined],
    ['acme', undefined],
    ['', undefined],
  ])('are read from %j', (input, expected) => {
    const parsed = parseGitHubRepoInput(input)
    // A refusal is passed through by &&, so the parser must answer undefined itself, not null.
    expect(parsed && `${parsed.owner}/${parsed.repo}`).toBe(expected)
  })

  // Status 403 alone is a plain error and becomes a limit with no requests remaining, while 429 is
  // one by itself. The last row allows two dates because the day depends on the time zone of the
  // machine.
  it.each([
    [500, {}, 'GitHub API error: 500'],
    [403, {}, 'GitHub API error: 403'],
    [429, {}, 'GitHub is temporarily limiting requests. … Wait at least a minute before trying again.'],
    [403, { 'x-ratelimit-remaining': '0' }, 'GitHub\'s public API limit for your IP address has been reached. … Try again after GitHub resets this limit.'],
    [403, { 'x-ratelimit-remaining': '0', 'x-ratelimit-reset': '4102444800' }, 'GitHub\'s public API limit for your IP address has been reached. … Try again after (?:Dec 31|Jan 1).*'],
  ])('say why GitHub answers %i with %j', (status, headers, expected) => {
    // The order matters. Dots are escaped first, then the wildcard after the date is restored, and
    // the ellipsis becomes a wildcard last, so that its own dot is not escaped.
    expect(describeGitHubApiError({ status, headers: new Headers(headers as Record<string, string>) })).toMatch(new RegExp(`^${expected.replaceAll('.', '\\.').replace('1)\\.*', '1).*').replace('…', '.*')}$`))
  })

  it('list their valid skills with all files', async () => {
    const { skills, error } = await discoverRepoSkills(toSkillRepo({ owner: 'acme', repo: 'agent-skills' }))
    expect(error).toBeUndefined()
    expect(skills.map(({ skillId }) => skillId)).toEqual(['release-notes', 'incident-timeline', 'api-docs'])
    // Covers a file name with a blank, which has to survive in an address, and a default branch
    // that is not called "main".
    expect(skills[0]).toMatchObject({ repoPath: 'skills/release-notes', files: ['SKILL.md', 'templates/entry one.md'], defaultBranch: 'trunk' })
    // A skill at the root of the repository has an empty path and takes the repository's name as
    // its id.
    expect((await discoverRepoSkills(toSkillRepo({ owner: 'acme', repo: 'one-skill' }))).skills).toMatchObject([{ skillId: 'one-skill', repoPath: '', files: ['SKILL.md', 'notes.txt'] }])
    // The list of files still arrives, but reading any of them fails. Four are tried although
    // three skills were listed above: the fourth is read as well, but is not valid.
    overrideAddresses({ gitHubApi: gitHub.address, gitHubFiles: `${gitHub.address}/gone` })
    expect(await discoverRepoSkills(toSkillRepo({ owner: 'acme', repo: 'agent-skills' }))).toMatchObject({ skills: [], error: '4 failed, GitHub API error: 404' })
    // The addresses are shared by the whole module, so the calls that follow need the working one
    // again.
    overrideAddresses({ gitHubApi: gitHub.address, gitHubFiles: gitHub.address })
    // What could be read is listed together with the error about the rest.
    expect(await discoverRepoSkills(toSkillRepo({ owner: 'acme', repo: 'half' }))).toMatchObject({ skills: [{ name: 'good' }], error: '1 failed, GitHub API error: 404' })
    expect(await discoverRepoSkills(toSkillRepo({ owner: 'no', repo: 'body' }))).toEqual({ repoId: 'no/body', skills: [], error: 'GitHub API error: 404' })
  })

  it('keep nobody waiting for each file when the network lets none through', async () => {
    const folders = Array.from({ length: 30 }, (_, index) => ({ type: 'blob', path: `${index}/SKILL.md` }))
    let waits = 0
    // Just the clock is faked. The setTimeout below stays real and still fires.
    vi.useFakeTimers({ toFake: ['Date'] })
    onTestFinished(() => void vi.useRealTimers())
    const network = vi.spyOn(globalThis, 'fetch').mockImplementation(async (address) => {
      // The list of 30 skills gets through; requests for the files themselves end in the error
      // below.
      if (String(address).includes('/repos/'))
        return Response.json({ tree: folders })
      // Gives requests made at the same time a chance to start before the first one fails.
      await new Promise(resolve => setTimeout(resolve))
      // The first failure moves the clock on by 30 seconds and later ones by nothing, as if
      // requests running side by side had timed out together.
      vi.setSystemTime(Date.now() + (waits++ ? 0 : 30_000))
      throw new Error('Timeout')
    })
    onTestFinished(() => network.mockRestore())
    expect(await discoverRepoSkills(toSkillRepo({ owner: 'acme', repo: 'many' }))).toMatchObject({ skills: [], error: expect.stringMatching(/^30 failed, GitHub cannot be reached/) })
    // Of 30 files 8 were asked for. The other 22 count as failed without a request of their own.
    expect(waits).toBe(8)
  })

  it('are listed only below their own name', async () => {
    const { input, entries, isLoading, preview } = useRepoImport()
    input.value = 'acme/agent-skills'
    // Not awaited, so the text changes while this request is still running.
    const first = preview()
    input.value = 'acme/one-skill'
    // The second preview starts although the first is unanswered, because changing the text has
    // released the lock. Whichever answer comes last, the list must be that of the second
    // repository.
    await Promise.all([preview(), first])
    expect([entries.value.map(({ name }) => name), isLoading.value]).toEqual([['one-skill'], false])
  })

  it('are looked up once for all who ask, remembered, and kept when GitHub refuses', async () => {
    const store = useSkillReposStore()
    // Nothing has been stored yet in a new database.
    expect(await store.loadRepoDiscoveryCache()).toBe(false)
    const count = () => gitHub.requests.filter(({ path }) => path === '/repos/acme/agent-skills').length
    // The server has kept the requests of earlier tests, so the differences are what counts.
    const before = count()
    await Promise.all([store.refreshRepoSkills(), store.refreshRepoSkills()])
    await store.refreshRepoSkills()
    // Three calls, one request: the first two share it and the third finds the result remembered.
    expect(count()).toBe(before + 1)
    await Promise.all([store.refreshRepoSkills({ force: true }), store.refreshRepoSkills({ force: true })])
    // Forced calls are not shared. Two of them add two requests to the one before, which makes
    // three.
    expect(count()).toBe(before + 3)
    // The refusal is noted for its own repository and does not keep the others from being listed.
    expect(store.repoErrors['busy/skills']).toContain('limit')

    // With a handler for errors, unwrap answers what the handler returns, here the message.
    expect((await store.addSkillRepo('acme/empty')).unwrap(undefined, ({ message }) => message)).toBe('Repo has no skills')
    expect((await store.addSkillRepo('acme/one-skill')).unwrap()).toBe('acme/one-skill')
    expect((await store.addSkillRepo('acme/one-skill')).isErr).toBe(true)

    setActivePinia(createPinia())
    const later = useSkillReposStore()
    // Adding is the first thing done after the restart. The list must still hold the repository
    // stored before, so adding may not overwrite what has not been loaded yet.
    expect((await later.addSkillRepo('other/skills')).isOk).toBe(true)
    // Built-in repositories come first, then the added ones in the order they were added.
    expect(later.skillRepos.map(({ id }) => id)).toEqual(['acme/agent-skills', 'busy/skills', 'acme/one-skill', 'other/skills'])
    expect(later.repoSkills['acme/agent-skills']).toHaveLength(3)
    const asked = count()
    await later.refreshRepoSkills()
    // The stored results are still fresh, so the restart alone causes no request.
    expect(count()).toBe(asked)
    await later.removeSkillRepo('acme/one-skill')
    // The skills found in a repository go with it.
    expect(Object.keys(later.repoSkills)).not.toContain('acme/one-skill')
  })

  it('install several skills and tell what came of each', async () => {
    const [repos, installed] = [useSkillReposStore(), useSkillsStore()]
    const { skills } = await discoverRepoSkills(toSkillRepo({ owner: 'acme', repo: 'agent-skills' }))
    const [notes, timeline, docs] = skills
    expect(await repos.installRepoSkills([notes!])).toMatchObject({ imported: 1 })
    // The first skill is there already and counts as reimported, the second is new, and the third
    // lacks one file and fails as a whole. Nothing was stopped, so none is skipped.
    expect(await repos.installRepoSkills(skills)).toEqual({ imported: 1, reimported: 1, skipped: 0, failures: { [docs!.repoSkillId]: expect.stringContaining('openapi.yaml -> HTTP 404') } })
    expect(installed.findSkill('release-notes')).toMatchObject({ isEnabled: true, folderId: MISC })
    // Leads from the id in the repository to the id of the installed skill.
    expect(repos.installedRepoSkillIds.get(timeline!.repoSkillId)).toBe('incident-timeline')
    // A skill that is installed again stays as the user has switched and filed it.
    const folder = (await installed.saveFolder({ name: 'Mine' })).unwrap()
    await Result.orThrow(installed.fileSkill('release-notes', { folderId: folder.id }))
    await Result.orThrow(installed.toggleSkillEnabled('release-notes', false))
    await repos.installRepoSkills([notes!])
    expect(installed.findSkill('release-notes')).toMatchObject({ isEnabled: false, folderId: folder.id })
    expect(isLinked('release-notes')).toBe(false)

    // Removed behind the store's back, so the workspace still has its entry: switched off and
    // filed in "Mine".
    rmSync(join(desktop.skillsFolder, 'release-notes'), { recursive: true })
    const running = repos.installRepoSkills([notes!, timeline!])
    // The flag is read while the first install is running, and the second call gives undefined
    // instead of queueing.
    expect([repos.isBulkInstallingRepoSkills, await repos.installRepoSkills([notes!])]).toEqual([true, undefined])
    repos.requestStopBulkRepoSkillInstall()
    // A stop lets the skill in progress finish and skips the rest. The first one counts as
    // reimported although its files were gone.
    expect(await running).toMatchObject({ reimported: 1, skipped: 1 })
    // A skill whose files were gone is new again, whatever the workspace remembers of it.
    expect([installed.findSkill('release-notes')!.isEnabled, isLinked('release-notes')]).toEqual([true, true])
    expect(repos.isBulkInstallingRepoSkills).toBe(false)
  })
})
