import type { LookupFunction } from 'node:net'
import { lookup as lookUpNow } from 'node:dns'
import { lookup } from 'node:dns/promises'
import { BlockList, isIP } from 'node:net'
import { networkInterfaces } from 'node:os'

const ownNetwork = new BlockList()
for (const [start, length] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const)
  ownNetwork.addSubnet(start, length)
for (const [start, length] of [['::', 127], ['fc00::', 7], ['fe80::', 10]] as const)
  ownNetwork.addSubnet(start, length, 'ipv6')

const isOwn = (ip: string) => ownNetwork.check(ip, isIP(ip) === 6 ? 'ipv6' : 'ipv4')

/** Names that led outside when we connected to them: their owners may later say that they are inside. In another network a device may have the same name, so the list begins anew there. */
let outsiders = { network: '', hosts: new Set<string>() }

function outsidersHere(): Set<string> {
  const network = JSON.stringify(networkInterfaces())
  if (outsiders.network !== network)
    outsiders = { network, hosts: new Set() }
  return outsiders.hosts
}

const hostOf = (address: string) => new URL(address).hostname.replace(/^\[|\]$/g, '')

/** Call this for a host behind a proxy, since the proxy looks up its name. */
export function noteOutsider(address: string): void {
  const host = hostOf(address)
  if (!isIP(host))
    outsidersHere().add(host)
}

/** Of each address that a host has, whether it is this machine's or that of a device near it. */
async function findPlaces(host: string): Promise<boolean[]> {
  // Behind a proxy this machine may be unable to look up names of the web.
  const found = isIP(host) ? [{ address: host }] : await lookup(host, { all: true }).catch(() => [])
  return found.map(({ address }) => isOwn(address))
}

/** Whether an address may lead to this machine or a device near it, which no page of the web may reach through us. */
export const isOnOwnNetwork = async (address: string): Promise<boolean> => (await findPlaces(hostOf(address))).includes(true)

function lookUp(mayBeInside: boolean): LookupFunction {
  return (host, options, done) => lookUpNow(host, { ...options, all: true }, (error, found) => {
    if (error)
      return done(error, '')
    if (!mayBeInside && found.some(({ address }) => isOwn(address)))
      return done(new Error(`${host} is an address of your own network`), '')
    if (found.some(({ address }) => !isOwn(address)))
      outsidersHere().add(host)
    if (options.all)
      return done(null, found)
    done(null, found[0]!.address, found[0]!.family)
  })
}

export const lookUpAnywhere = lookUp(true)
/** For a connection that may only lead outside: its name may have got another address since that was checked. */
export const lookUpOutside = lookUp(false)

/** Only a name that has no address outside counts as inside: anybody outside can also give a name an address inside. */
export async function belongsToOwnNetwork(address: string): Promise<boolean> {
  const host = hostOf(address)
  const places = await findPlaces(host)
  return places.length > 0 && !places.includes(false) && !outsidersHere().has(host)
}
