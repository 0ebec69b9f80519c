import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import type { FrameRole } from '../session/mediaState.ts'

/** What a video model takes beside the prompt. */
export interface VideoAbilities {
  /** Pictures with which a video can begin or end. */
  frames: FrameRole[]
  /** How many pictures it can follow without showing them. */
  references: number
  needsStart?: boolean
}

const BOTH: FrameRole[] = ['start', 'end']
const FRAMES: Record<string, FrameRole> = { first_frame: 'start', last_frame: 'end' }

function abilitiesOfQueue(modelId: string): VideoAbilities {
  if (modelId.endsWith('image-to-video'))
    return { frames: BOTH, references: 0, needsStart: true }
  return { frames: [], references: modelId.endsWith('reference-to-video') ? /seedance-2\.0/.test(modelId) ? 9 : 30 : 0 }
}

/** Nothing for vendors whose videos this program cannot ask for. */
export function videoAbilities(vendorId: string | undefined, { id, metadata }: Pick<RegistryModel, 'id' | 'metadata'>): VideoAbilities | undefined {
  switch (vendorId) {
    case 'xai':
      return { frames: id === 'grok-imagine-video-1.5' ? BOTH : ['start'], references: 7 }
    case 'googleGenerative':
      return { frames: BOTH, references: 14 }
    case 'fal':
      return abilitiesOfQueue(id)
    case 'openRouter':
      return { frames: (metadata.frameImages ?? []).flatMap(name => FRAMES[name] ?? []), references: 12 }
  }
}

export interface PicturePlan extends Partial<Record<FrameRole, string>> {
  references: string[]
  /** They stay here: services take either frames or references. */
  leftOut: string[]
}

/** What becomes of the pictures of the context. Roles that the user has given hold; few pictures become frames by themselves. */
export function planPictures(ids: readonly string[], roles: Partial<Record<string, FrameRole>>, { frames, references }: VideoAbilities): PicturePlan {
  const plan: PicturePlan = { references: [], leftOut: [] }
  for (const role of frames)
    plan[role] = ids.find(id => roles[id] === role)
  const free = ids.filter(id => id !== plan.start && id !== plan.end)
  const hasFrame = plan.start !== undefined || plan.end !== undefined
  if (!hasFrame && references > 0 && ids.length > frames.length)
    return { references: free.slice(0, references), leftOut: free.slice(references) }
  for (const role of frames)
    plan[role] ??= free.shift()
  plan.leftOut = free
  return plan
}
