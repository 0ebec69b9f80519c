import { lookup } from 'node:dns/promises'
import { BlockList, isIP } from 'node:net'

const ownNetwork = new BlockList()
for (const [start, length] of [['0.0.0.0', 8], ['10.0.0.0', 8], ['100.64.0.0', 10], ['127.0.0.0', 8], ['169.254.0.0', 16], ['172.16.0.0', 12], ['192.168.0.0', 16]] as const)
  ownNetwork.addSubnet(start, length)
for (const [start, length] of [['::', 127], ['fc00::', 7], ['fe80::', 10]] as const)
  ownNetwork.addSubnet(start, length, 'ipv6')

/** Whether an address leads to this machine or a device near it, which no page of the web may reach through us. */
export async function isOnOwnNetwork(address: string): Promise<boolean> {
  const host = new URL(address).hostname.replace(/^\[|\]$/g, '')
  // Behind a proxy the names of the web may be unknown here.
  const found = isIP(host) ? [{ address: host }] : await lookup(host, { all: true }).catch(() => [])
  return found.some(({ address: ip }) => ownNetwork.check(ip, isIP(ip) === 6 ? 'ipv6' : 'ipv4'))
}
