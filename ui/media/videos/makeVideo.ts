import type { DirectAccess } from '#ui/models/providers/vendorProviders.ts'
import type { MediaRequest } from '../generate/mediaRequest.ts'
import type { FrameRole, VideoJob } from '../session/mediaState.ts'

/** The pictures that go with a video, as data addresses. */
export interface VideoPictures extends Partial<Record<FrameRole, string>> { references: string[] }

/** Whom to ask, and how long. */
export interface VideoAccess extends Pick<MediaRequest, 'model' | 'provider' | 'signal'> { access: DirectAccess }

export interface VideoOrder extends VideoAccess {
  prompt: string
  pictures: VideoPictures
  /** What the user has set for the model, in the service's own words. */
  options: Record<string, unknown>
}

/** A service that takes orders. All fails with what a person should read, and looks end when the signal fires. */
export interface VideoService {
  /** As users know the service. */
  name: string
  order: (order: VideoOrder) => Promise<VideoJob>
  /** Waits until the video is there. The job may come from an imported conversation: only the provider's own server is asked about it. */
  fetch: (job: VideoJob, access: VideoAccess) => Promise<File>
  /** Only for services where a job would go on, and cost, after a stop. */
  cancel?: (job: VideoJob, access: VideoAccess) => Promise<unknown>
}

/** For services without jobs, whose answer is the video. */
export type MakeVideo = (order: VideoOrder) => Promise<File>
