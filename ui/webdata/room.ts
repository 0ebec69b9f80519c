import type { Room } from '#ui/core/room.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import '#ui/data/attachments/webReaders.ts'

const reader = () => import('./reading/desktopReader.ts')

/** What models learn from the web. */
export const webdata: Room = {
  name: 'webdata',
  webReaders: [{
    id: 'desktop',
    order: 10,
    kinds: ['webpage', 'youTubeLink'],
    isReady: () => isRunningAsApp,
    readPage: async (url, signal) => (await (await reader()).fetchWebContentInfo({ url }, signal)).unwrap(),
    readVideo: async (videoId, signal) => (await reader()).readVideo(videoId, signal),
  }],
}
