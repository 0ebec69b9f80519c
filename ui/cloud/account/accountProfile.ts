import { z } from 'zod'

export const teamList = z.array(z.object({ id: z.string(), name: z.string().default('') }))
export type Team = z.infer<typeof teamList>[number]

export const accountProfile = z.object({
  name: z.string(),
  email: z.string(),
  organization: z.object({
    id: z.string().optional(),
    name: z.string().optional(),
    branding: z.object({ logoDataUrl: z.string().nullish(), updatedAt: z.string().nullish() }).nullish(),
  }).nullish(),
  /** Empty for a user without a team. */
  teams: teamList.default([]),
  activeTeamId: z.string().nullish(),
  /** The user's role in the organization. */
  role: z.string(),
})
export type AccountProfile = z.infer<typeof accountProfile>

export const profileAnswer = z.object({ data: accountProfile })

/** Administrators see the whole organization. */
export const isAdminRole = (role: string): boolean => ['admin', 'owner'].includes(role.toLowerCase())
