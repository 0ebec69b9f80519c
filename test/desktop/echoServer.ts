import type { RequestChannel } from '#shared/channels/channels.ts'
import { startBridge } from './bridgeClient.ts'

// A desktop process of its own, so that a test can see how much memory the bridge takes there.
startBridge().then(({ channels, port }) => {
  channels.handle('test:echo' as RequestChannel, (...args: unknown[]) => args[0] as never)
  channels.handle('test:peakMemory' as RequestChannel, () => process.resourceUsage().maxRSS * 1024 as never)
  process.send!(port)
})
