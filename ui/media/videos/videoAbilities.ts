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

interface PicturePlan extends Partial<Record<FrameRole, string>> {
  references: string[]
  /** Pictures that are not sent: services take either frames or references. */
  leftOut: string[]
}

type Roles = Partial<Record<string, FrameRole>>

/** Few pictures become frames by themselves. Of many, only those that the user has chosen do, if the model can use the others as references. */
const becomeFrames = (count: number, { frames, references }: VideoAbilities) => count <= frames.length || references === 0

/** What becomes of the pictures of the context. */
export function planPictures(ids: readonly string[], roles: Roles, abilities: VideoAbilities): PicturePlan {
  const { frames, references } = abilities
  const plan: PicturePlan = { references: [], leftOut: [] }
  for (const role of frames)
    plan[role] = ids.find(id => roles[id] === role)
  const free = ids.filter(id => id !== plan.start && id !== plan.end)
  if (becomeFrames(ids.length, abilities))
    frames.forEach(role => plan[role] ??= free.shift())
  const isWithFrames = plan.start !== undefined || plan.end !== undefined
  plan.references = isWithFrames ? [] : free.splice(0, references)
  plan.leftOut = free
  return plan
}

/** The roles after a press on a picture: it takes a free frame, then the other one, whose picture changes with it, and in the end all are references again. */
export function nextRoles(id: string, ids: readonly string[], roles: Roles, abilities: VideoAbilities): Roles {
  const { frames } = abilities
  const { start, end } = planPictures(ids, roles, abilities)
  const holders = { start, end }
  const now = frames.find(role => holders[role] === id)
  if (now && now === frames.at(-1) && !becomeFrames(ids.length, abilities))
    return {}
  const next = now ? frames[(frames.indexOf(now) + 1) % frames.length]! : frames.find(role => !holders[role]) ?? frames[0]!
  const changed = { ...holders, [next]: id, ...now && { [now]: holders[next] } }
  return Object.fromEntries(frames.flatMap(role => changed[role] ? [[changed[role], role]] : []))
}
