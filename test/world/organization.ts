import type { RecordedRequest } from './standIn.ts'
import { randomBytes } from 'node:crypto'

export const MEMBER = 'mira@northwind.test'
export const ADMIN = 'ada@northwind.test'

const LOGO = 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="120" height="24"><text y="18">Northwind</text></svg>'

export interface Person {
  id: string
  name: string
  email: string
  organization: object
  teams: { id: string, name: string }[]
  activeTeamId: string | null
  role: string
  isActive: boolean
}

export type OrganizationAnswer = [value: unknown, status?: number]

const refuse = (status: number, statusMessage: string): OrganizationAnswer => [{ statusMessage }, status]
const newId = () => randomBytes(6).toString('hex')

/** The people and teams of a company. */
export function createOrganization() {
  const teams = [{ id: 'platform', name: 'Platform' }, { id: 'research', name: 'Research' }]
  const join = (email: string, name: string): Person => ({
    id: newId(),
    name,
    email,
    organization: { id: 'northwind', name: 'Northwind', branding: { logoDataUrl: LOGO, updatedAt: '2026-01-01T00:00:00Z' } },
    teams: [],
    activeTeamId: null,
    role: 'member',
    isActive: true,
  })
  const people = [
    { ...join(MEMBER, 'Mira Okafor'), teams: [...teams], activeTeamId: 'platform' },
    { ...join(ADMIN, 'Ada Lindqvist'), role: 'admin' },
  ]

  return {
    people,
    teams,
    /** What only administrators may ask, below /team. */
    administrate({ method, body }: RecordedRequest, path: string): OrganizationAnswer {
      const person = people.find(({ id, email }) => id === body?.userId || email === body?.email)
      const place = teams.findIndex(({ id }) => path === `/team/${id}`)
      const assigned = teams.find(({ id }) => `${method} ${path}` === `POST /team/${id}/assign`)
      if (assigned) {
        if (!body.users.length || body.mode !== 'replace')
          return refuse(400, 'A team needs somebody.')
        for (const member of people)
          member.teams = [...member.teams.filter(({ id }) => id !== assigned.id), ...body.users.includes(member.id) ? [assigned] : []]
        return [{ data: assigned }]
      }
      switch (`${method} ${place < 0 ? path.replace(/\?.*/, '') : '/team/…'}`) {
        case 'GET /team':
          return [{ data: teams }]
        case 'POST /team':
          if (teams.some(({ name }) => name === body.name))
            return refuse(409, 'There is a team of this name.')
          teams.push({ id: newId(), name: body.name })
          return [{ data: teams.at(-1) }]
        case 'PATCH /team/…':
          teams[place]!.name = body.name
          return [{ data: teams[place] }]
        case 'DELETE /team/…':
          for (const member of people)
            member.teams = member.teams.filter(({ id }) => id !== teams[place]!.id)
          teams.splice(place, 1)
          return [{ data: null }]
        case 'GET /team/user':
          return [{ data: people }]
        case 'POST /team/user/invite':
          if (person)
            return refuse(409, 'This person is invited already.')
          people.push(join(body.email, body.name))
          return [{ data: people.at(-1) }]
      }
      if (!person)
        return refuse(404, 'There is no such person.')
      switch (`${method} ${path.replace(/\?.*/, '')}`) {
        case 'DELETE /team/user':
          people.splice(people.indexOf(person), 1)
          return [{ data: null }]
        case 'PATCH /team/user/teams':
          person.teams = teams.filter(({ id }) => body.teamIds.includes(id))
          person.activeTeamId = body.activeTeamId
          return [{ data: person }]
        case 'POST /team/user/active-team':
          if (!person.teams.some(({ id }) => id === body.teamId))
            return refuse(403, 'This person is not in the team.')
          person.activeTeamId = body.teamId
          return [{ data: person }]
        case 'PATCH /team/user/role':
        case 'PATCH /team/user/status':
        case 'PATCH /team/user/profile': {
          const { userId: _, ...changes } = body
          return [{ data: Object.assign(person, changes) }]
        }
      }
      return refuse(404, `Unknown path ${path}`)
    },
  }
}
