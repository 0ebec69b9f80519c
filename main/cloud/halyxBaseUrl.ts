import { addressOf } from '#shared/addresses.ts'

const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]']

/** The server's address without what a path could not follow; its usual one when empty. It runs on this machine, and tokens go nowhere else. */
export function normalizeHalyxBaseUrl(address = ''): string {
  const url = URL.parse(address.trim() || addressOf('halyxServer'))
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password || !LOOPBACK_HOSTS.includes(url.hostname))
    throw new Error('Vorn Halyx URL is invalid.')
  return url.origin + url.pathname.replace(/\/+$/, '')
}
