import type { LookupFunction } from 'node:net'
import { lookup as lookUpNow } from 'node:dns'
import { lookup } from 'node:dns/promises'
import { BlockList, isIP } from 'node:net'

const ownNetwork = new BlockList()
for (const [start, length] of [['0.0.0.0', 8], ['10.0.0.0', 8], ['100.64.0.0', 10], ['127.0.0.0', 8], ['169.254.0.0', 16], ['172.16.0.0', 12], ['192.168.0.0', 16]] as const)
  ownNetwork.addSubnet(start, length)
for (const [start, length] of [['::', 127], ['fc00::', 7], ['fe80::', 10]] as const)
  ownNetwork.addSubnet(start, length, 'ipv6')

const isOwn = (ip: string) => ownNetwork.check(ip, isIP(ip) === 6 ? 'ipv6' : 'ipv4')

/** Of each address that a host has, whether it is this machine's or that of a device near it. */
async function findPlaces(address: string): Promise<boolean[]> {
  const host = new URL(address).hostname.replace(/^\[|\]$/g, '')
  // Behind a proxy the names of the web may be unknown here.
  const found = isIP(host) ? [{ address: host }] : await lookup(host, { all: true }).catch(() => [])
  return found.map(({ address }) => isOwn(address))
}

/** Whether an address may lead to this machine or a device near it, which no page of the web may reach through us. */
export const isOnOwnNetwork = async (address: string): Promise<boolean> => (await findPlaces(address)).includes(true)

/** For a connection that may only lead outside: its name may have got another address since that was checked. */
export const lookUpOutside: LookupFunction = (host, options, done) => lookUpNow(host, { ...options, all: true }, (error, found) => {
  if (error || found.some(({ address }) => isOwn(address)))
    return done(error ?? new Error(`${host} is an address of your own network`), '')
  if (options.all)
    return done(null, found)
  done(null, found[0]!.address, found[0]!.family)
})

/** Anybody outside can give a name an address inside as well: only one that has no other counts as inside. */
export async function belongsToOwnNetwork(address: string): Promise<boolean> {
  const places = await findPlaces(address)
  return places.length > 0 && !places.includes(false)
}
