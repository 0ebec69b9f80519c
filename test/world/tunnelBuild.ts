import type { PublishedRelease } from './engineReleases.ts'

export const TUNNEL_PROJECT = 'cloudflare/cloudflared'

/** A release of the tunnel program as it is published for Linux. It says an address with these words, and leads nowhere. */
export function tunnelBuild(words: string): PublishedRelease {
  return {
    tag: words,
    files: { [`cloudflared-linux-${process.arch === 'x64' ? 'amd64' : process.arch}`]: `#!/bin/sh\necho "Visit it at https://${words}.trycloudflare.com" >&2\nexec sleep 86400\n` },
  }
}
