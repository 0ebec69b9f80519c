/*
 * Runs the account, team and administration code against a test account service that is started
 * anew for each test. Requests really go over HTTP, while the desktop bridge, the settings and the
 * model registry are replaced. signInAs changes the session that the bridge hands out and makes
 * the session store read it again. Answers kept through the bridge live in a variable of
 * beforeEach, so they outlast a new Pinia within a test but not the test itself.
 */
import type { AccountService } from '#test/world/accountService.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { overrideAddresses } from '#shared/addresses.ts'
import { ADMIN, MEMBER, startAccountService } from '#test/world/accountService.ts'
import { Result } from '#ui/core/result.ts'
import { useAccountSessionStore } from '../account/accountSessionStore.ts'
import { resolveActiveTeamId } from '../account/activeTeam.ts'
import { useProfileStore } from '../account/profileStore.ts'
import { assignTeamUsers, deleteTeamUser, inviteTeamUser, listTeamUsers, setTeamUserActiveTeam, updateTeamUserTeams } from './administration/teamAdministration.ts'
import { teamProviders, teamSearchProviders } from './teamAnswers.ts'

/**
 * vi.mock factories are moved above the imports, so the mock they use has to be created with
 * vi.hoisted.
 */
const loadLanguageModels = vi.hoisted(() => vi.fn(async () => {}))
vi.mock('#ui/models/registry/languageModelsRegistryStore.ts', () => ({ useLanguageModelsRegistryStore: () => ({ loadLanguageModels }) }))
// The rest of the module stays real. The bridge is looked up at each call, because beforeEach
// replaces the global object for each test.
vi.mock('#ui/core/desktop.ts', async original => ({ ...await original<object>(), isRunningAsApp: true, requireDesktopApi: () => globalThis.desktopApi }))
vi.mock('#ui/data/settings/settingRows.ts', () => ({ saveSettingValueByKey: async () => ({ isOk: true }) }))
vi.mock('#ui/core/network/desktopFetch.ts', () => ({ getDesktopFetch: () => fetch }))

let service: AccountService
let session: unknown
async function signInAs(email?: string): Promise<void> {
  // Without an email the session becomes undefined, which signs the user out.
  session = email && service.openSession(email)
  await useAccountSessionStore().refresh()
}
/**
 * Paths are compared with their /api prefix, as the service sees them.
 */
const countOf = (path: string) => service.requests.filter(request => request.path === path).length

beforeEach(async () => {
  session = undefined
  setActivePinia(createPinia())
  service = await startAccountService()
  overrideAddresses({ accountApi: `${service.address}/api`, webApp: 'https://app.northwind.test' })
  let answers = {}
  vi.stubGlobal('desktopApi', {
    // Channels other than the session's are answered with the kept answers.
    get: async (channel: string) => channel === 'account:getSession' ? session : answers,
    // The clone keeps later changes in the store from reaching what was kept, as a real process
    // boundary would.
    sendAndReceive: async (_: string, kept: { answers: object }) => void (answers = structuredClone(kept.answers)),
    on() {},
    doSsoLogout: async () => session = undefined,
  })
  loadLanguageModels.mockClear()
})
afterEach(() => service.stop())

it('the profile belongs to one account, and is asked for once a minute', async () => {
  const profiles = useProfileStore()
  await signInAs(MEMBER)
  const [one, other] = await Promise.all([profiles.fetchProfile(), profiles.fetchProfile()])
  expect([one.unwrap().email, other.unwrap().email]).toEqual([MEMBER, MEMBER])
  await profiles.fetchProfile()
  // Two simultaneous calls and a third soon afterwards lead to one request: the first two share
  // it, and the third uses its result.
  expect(countOf('/api/user/profile')).toBe(1)

  // The answer to this request arrives when somebody else has signed in.
  const late = profiles.fetchProfile(true)
  await signInAs(ADMIN)
  // The member's profile has to vanish with the change of account, before the administrator's has
  // arrived.
  expect(profiles.profile).toBeUndefined()
  // The call was made for the member, yet it must not deliver the member's profile to the
  // administrator's session.
  expect((await late).unwrap().email).toBe(ADMIN)
  expect(profiles.profile?.email).toBe(ADMIN)

  await signInAs()
  expect(profiles.profile).toBeUndefined()
  expect((await profiles.fetchProfile()).isErr).toBe(true)
})

it('administrators without a team work in the first of all, and look after the catalogue', async () => {
  await signInAs(ADMIN)
  expect(await resolveActiveTeamId()).toBe('platform')
  const team = teamProviders()
  expect(await team.fetchActiveTeam()).toEqual({ id: 'platform', isAdmin: true })

  const shared = { providerId: 'openai', providerName: 'Shared', credentials: { apiKey: 'key' }, models: [], extras: {} }
  await Result.orThrow(team.upsertCatalogProviders([shared]))
  // The provider was sent without an id, so the service gave it one and put it at the end of the
  // list.
  const added = (await team.fetchCatalogProviders()).unwrap().at(-1)!
  expect(added).toMatchObject(shared)
  // With the id the same call changes the existing entry instead of adding one.
  await Result.orThrow(team.upsertCatalogProviders([{ ...shared, id: added.id, providerName: 'Renamed' }]))
  expect((await team.fetchCatalogProvider(added.id)).unwrap().providerName).toBe('Renamed')
  await Result.orThrow(team.deleteCatalogProvider(added.id))
  expect((await team.fetchCatalogProvider(added.id)).isErr).toBe(true)
})

it('administrators invite people, and decide about their teams', async () => {
  // The plus shows whether the address survives the query string when the user is deleted below.
  const email = 'jo+1@northwind.test'
  await signInAs(MEMBER)
  // This is the service's own message, which the administration code prefers to its general text.
  expect((await listTeamUsers()).unwrap(() => '', ({ message }) => message)).toBe('Only administrators may do this.')
  await signInAs(ADMIN)
  await Result.orThrow(inviteTeamUser({ email, name: 'Jo' }))
  expect(service.requests.at(-1)!.body.source).toBe('desktop')
  expect((await inviteTeamUser({ email, name: 'Jo' })).unwrap(() => '', ({ message }) => message)).toBe('This person is invited already.')

  const findUser = async (address: string) => (await listTeamUsers()).unwrap().find(({ email }) => email === address)!
  // A user who is taken out of the active team goes on in another one.
  await Result.orThrow(updateTeamUserTeams(await findUser(MEMBER), ['research']))
  // 'platform' was active and is not in the new list, so the first of the new teams takes over.
  expect(await findUser(MEMBER)).toMatchObject({ teams: [{ name: 'Research' }], activeTeamId: 'research' })
  await Result.orThrow(assignTeamUsers('platform', [(await findUser(MEMBER)).id, (await findUser(email)).id]))
  // Jo, who had just been invited, gains the team, and the administrator, who is not in the list,
  // has none.
  expect([(await findUser(email)).teams, (await findUser(ADMIN)).teams]).toEqual([[{ id: 'platform', name: 'Platform' }], []])
  await Result.orThrow(setTeamUserActiveTeam((await findUser(MEMBER)).id, 'platform'))
  expect((await findUser(MEMBER)).activeTeamId).toBe('platform')
  await Result.orThrow(deleteTeamUser(email))
  // A deletion with a wrongly encoded address would leave Jo in the list.
  expect(await findUser(email)).toBeUndefined()
})

it('a silent account service holds nobody up, and takes nothing away', async () => {
  const team = teamProviders()
  expect(await team.fetchActiveTeam()).toBeUndefined()
  // Without a token askSoon returns before asking, so the service must not have seen a request.
  expect(service.requests).toEqual([])

  await signInAs(MEMBER)
  expect(await team.fetchActiveTeam()).toEqual({ id: 'platform', isAdmin: false })
  // These answers are kept through the bridge, and the silent part below depends on them.
  const models = await team.fetchTeamProviders('platform')
  expect(models).toMatchObject([{ providerName: 'Platform Models' }])
  expect((await teamSearchProviders().fetchTeamRTDProviders('platform')).unwrap()).toMatchObject([{ providerId: 'tavily', credentials: { apiKey: 'tavily-of-the-team' } }])

  service.isSilent = true
  // As after a restart of the program.
  setActivePinia(createPinia())
  // The new Pinia holds no answers, so this one has to come from what the bridge kept.
  expect(await team.fetchActiveTeam()).toEqual({ id: 'platform', isAdmin: false })
  expect(useProfileStore().profile?.name).toBe('Mira Okafor')
  expect(await team.fetchTeamProviders('platform')).toEqual(models)
  const begin = Date.now()
  expect(await team.fetchTeamProviders('platform')).toEqual(models)
  // askSoon remembers the silence outside the stores, so the waiting time is 0 instead of 3
  // seconds, and the last answer comes at once.
  expect(Date.now() - begin).toBeLessThan(1000)

  service.isSilent = false
  // The service answers again, but askSoon still counts it as silent and does not wait. Nothing
  // was kept for this team, so the list is empty at first.
  expect(await team.fetchTeamProviders('research')).toEqual([])
  // The late answer differs from the empty one, which makes askSoon load the models again.
  await vi.waitFor(() => expect(loadLanguageModels).toHaveBeenCalled())
  // The late answer also ended the silence, so this call waits for the service and gets the
  // models.
  expect(await team.fetchTeamProviders('research')).toMatchObject([{ providerName: 'Research Models' }])
})

it('whose sign-in has run out is signed out', async () => {
  // The service has opened no session for this token, so it refuses the request.
  session = { accessToken: 'expired', role: 'member' }
  expect(await teamProviders().fetchActiveTeam()).toBeUndefined()
  // Signing out may finish after the answer has been given, so the test waits for it.
  await vi.waitFor(() => expect(useAccountSessionStore().session).toBeUndefined())
})
