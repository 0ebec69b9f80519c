import type { DirectAccess } from '#ui/models/providers/vendorProviders.ts'
import type { MediaRequest } from '../generate/mediaRequest.ts'
import type { FrameRole } from '../session/mediaState.ts'

/** The pictures that go with a video, as data addresses. */
export interface VideoPictures extends Partial<Record<FrameRole, string>> { references: string[] }

/** One video. It fails with what a person should read, and when the signal fires. */
export interface VideoOrder extends Pick<MediaRequest, 'model' | 'provider' | 'signal'> {
  prompt: string
  pictures: VideoPictures
  access: DirectAccess
  /** What the user has set for the model, in the service's own words. */
  options: Record<string, unknown>
}

export type MakeVideo = (order: VideoOrder) => Promise<File>
