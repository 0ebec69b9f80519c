import type { LocationQuery } from 'vue-router'
import { z } from 'zod'

const brandingSchema = z.object({ organizationId: z.string().optional(), logoDataUrl: z.string().optional() })

/** The cached logo of the user's organisation, unless the visit comes from another one. */
export function organizationLogo(cachedBranding: unknown, { origin, org }: LocationQuery): string | undefined {
  const branding = brandingSchema.safeParse(cachedBranding)
  if (!branding.success)
    return undefined
  const visitedId = origin === 'tenant' && typeof org === 'string' ? org.trim() : ''
  if (visitedId && visitedId !== branding.data.organizationId?.trim())
    return undefined
  return branding.data.logoDataUrl?.trim() || undefined
}
