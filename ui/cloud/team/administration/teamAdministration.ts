/*
 * Sends the requests with which administrators manage people and teams to the account service. The
 * exported functions go through call, which turns thrown errors into a Result with a message fit
 * for display, so callers check the Result instead of catching. Nothing is cached here: after a
 * change, a caller has to list the users again to see its effect.
 */
import { z } from 'zod'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { AccountApiError, accountApiFetch } from '../../account/accountApiFetch.ts'
import { teamList } from '../../account/accountProfile.ts'

/**
 * Fields with a default may be missing in the answer: such a user has an empty name, is active and
 * belongs to no team. A missing id, email or role makes the whole list fail.
 */
const people = z.array(z.object({
  id: z.string(),
  email: z.string(),
  name: z.string().default(''),
  role: z.string(),
  /** False for a suspended user. */
  isActive: z.boolean().default(true),
  teams: teamList.default([]),
  activeTeamId: z.string().nullish(),
}))
export type TeamUser = z.infer<typeof people>[number]

/** On an error, answers the service's own message if there is one, else `failure`. */
async function call(failure: string, method: 'GET' | 'POST' | 'PATCH' | 'DELETE', path: string, body?: unknown): Promise<Result<unknown>> {
  const answer = await Result.from(() => accountApiFetch(path, { method, body }))
  // A request that succeeds without a body counts as an error, so changes too need an answer with
  // content.
  if (answer.isOk)
    return answer.value === undefined ? Result.err(new Error('No response from server')) : answer
  logError(`${failure}:`, answer.error)
  // The service's message is taken just from an AccountApiError; an empty one, or another kind of
  // error such as a lost connection, falls back to the given text.
  return Result.err(new Error((answer.error instanceof AccountApiError && answer.error.data.statusMessage) || failure))
}

export async function listTeamUsers(): Promise<Result<TeamUser[]>> {
  const answer = await call('Error fetching users list', 'GET', '/team/user')
  // parse throws when the answer has another shape, and Result.from turns that into an error
  // Result.
  return answer.isErr ? Result.err(answer.error) : Result.from(() => z.object({ data: people }).parse(answer.value).data)
}

export function inviteTeamUser(invite: { email: string, name: string }) {
  return call('Error inviting user', 'POST', 'team/user/invite', { ...invite, source: isRunningAsApp ? 'desktop' : 'web' })
}
export const deleteTeamUser = (email: string) => call('Error deleting user', 'DELETE', `/team/user?email=${encodeURIComponent(email)}`, { email })
export const updateTeamUserRole = (userId: string, role: string) => call('Error updating user role', 'PATCH', '/team/user/role', { userId, role })
export function updateTeamUserStatus(userId: string, isActive: boolean) {
  return call('Error updating user status', 'PATCH', '/team/user/status', { userId, isActive })
}
export function updateTeamUserProfile(userId: string, changes: { name: string }) {
  return call('Error updating user profile', 'PATCH', '/team/user/profile', { userId, ...changes })
}

/** A user who is taken out of their active team goes on in another of their teams. */
export function updateTeamUserTeams({ id, activeTeamId }: TeamUser, teamIds: string[]) {
  // The active team stays if it is among the new ones, else the first takes its place. With
  // 'platform' active and ['research'] given, 'research' results; an empty list gives null.
  const remaining = activeTeamId && teamIds.includes(activeTeamId) ? activeTeamId : teamIds[0] ?? null
  return call('Error updating user teams', 'PATCH', '/team/user/teams', { userId: id, teamIds, activeTeamId: remaining })
}

export function setTeamUserActiveTeam(userId: string, teamId: string) {
  return call('Error updating user active team', 'POST', '/team/user/active-team', { userId, teamId })
}

export const createTeam = (name: string) => call('Error creating team', 'POST', '/team', { name })
export const updateTeam = (teamId: string, changes: { name: string }) => call('Error updating team', 'PATCH', `/team/${encodeURIComponent(teamId)}`, changes)
/** Replaces the people of the team. */
export function assignTeamUsers(teamId: string, users: string[]) {
  // With this mode the list has to be complete: whoever is left out is taken out of the team.
  return call('Error assigning users', 'POST', `/team/${encodeURIComponent(teamId)}/assign`, { users, mode: 'replace' })
}
export const deleteTeam = (teamId: string) => call('Error deleting team', 'DELETE', `/team/${encodeURIComponent(teamId)}`)
