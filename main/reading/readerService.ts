/*
 * Gives a reader thread its two jobs and loads the module behind each only when that job is asked
 * for; later calls get the loaded module again. Only the video job is handed the log.
 */
import type { ThreadService, ThreadSurroundings } from '#main/threads/threadService.ts'
import type { ExtractedPage, ExtractionWishes, LoadedPage } from './extractPage.ts'
import type { VideoFacts } from './videoClient.ts'

export interface ReaderFunctions {
  extractPage: (page: LoadedPage, wishes: ExtractionWishes) => ExtractedPage
  askVideoService: (videoId: string) => VideoFacts
}

/** Runs in a thread. Both libraries take long to load, and few need both. */
export function createService({ log }: ThreadSurroundings): ThreadService<ReaderFunctions> {
  return {
    extractPage: (page, wishes) => import('./extractPage.ts').then(module => module.extractPage(page, wishes)),
    askVideoService: videoId => import('./videoClient.ts').then(module => module.askVideoService(videoId, log)),
  }
}
