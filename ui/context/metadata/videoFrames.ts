/**
 * Loads a video into an element outside the page, seeks to a few places and returns each picture
 * as a JPEG data URL. It needs a browser's DOM. The steps wait for media events and depend on
 * their order, as size and duration are known only once the metadata has loaded. However it ends,
 * the file is released.
 */
const MAX_WIDTH = 1280
const QUALITY = 0.88
const CLOSE_ENOUGH_SECONDS = 0.03
/** Beginning, middle and end, as parts of the whole. */
const SAMPLES = [0.05, 0.5, 0.95]

/**
 * Rejects on a media error or when time runs out. One controller removes the timer and both
 * listeners at any end, so nothing is left over for the next wait.
 */
function waitForVideoEvent(
  { videoElement, eventName, timeoutMs = 6000 }: { videoElement: HTMLVideoElement, eventName: string, timeoutMs?: number },
): Promise<void> {
  const end = new AbortController()
  return new Promise<void>((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error(`Timed out waiting for video ${eventName}`)), timeoutMs)
    end.signal.addEventListener('abort', () => clearTimeout(timer))
    videoElement.addEventListener(eventName, () => resolve(), { signal: end.signal })
    videoElement.addEventListener('error', () => reject(new Error(`Video ${eventName} failed`)), { signal: end.signal })
  }).finally(() => end.abort())
}

async function seek(videoElement: HTMLVideoElement, time: number): Promise<void> {
  // Listening starts before the time is set, so the event cannot be missed.
  const seeked = waitForVideoEvent({ videoElement, eventName: 'seeked' })
  videoElement.currentTime = time
  await seeked
}

/** A few pictures of a video, for models that see pictures only. */
export async function sampleVideoFrames(file: Blob): Promise<string[]> {
  const video = document.createElement('video')
  const address = URL.createObjectURL(file)
  try {
    Object.assign(video, { muted: true, playsInline: true, preload: 'metadata', src: address })
    await waitForVideoEvent({ videoElement: video, eventName: 'loadedmetadata', timeoutMs: 8000 })
    if (!video.videoWidth || !video.videoHeight)
      return []
    const canvas = document.createElement('canvas')
    // Only shrinks: 1920 × 1080 becomes 1280 × 720, while a width of 640 stays.
    canvas.width = Math.min(video.videoWidth, MAX_WIDTH)
    canvas.height = Math.max(1, Math.round(video.videoHeight * canvas.width / video.videoWidth))
    // A set, so equal pictures of a still video are sent once.
    const frames = new Set<string>()
    // Recordings that browsers make do not name their duration, which is known once their end was looked for.
    if (!Number.isFinite(video.duration))
      await seek(video, Number.MAX_SAFE_INTEGER).catch(() => {})
    // With 0, all samples fall on the first picture.
    const duration = Number.isFinite(video.duration) ? video.duration : 0
    for (const time of SAMPLES.map(part => part * duration)) {
      // Right after loading, the time may already fit while no picture is there yet, so readyState
      // is checked too.
      if (Math.abs(video.currentTime - time) > CLOSE_ENOUGH_SECONDS || video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA)
        await seek(video, time)
      canvas.getContext('2d')!.drawImage(video, 0, 0, canvas.width, canvas.height)
      frames.add(canvas.toDataURL('image/jpeg', QUALITY))
    }
    return [...frames]
  }
  finally {
    // Without a source, load makes the element let go of the file before its address is revoked.
    video.removeAttribute('src')
    video.load()
    URL.revokeObjectURL(address)
  }
}
