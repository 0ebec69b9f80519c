const PRIVATE_HOST = /^(?:0|127|10|169\.254|192\.168|172\.(?:1[6-9]|2\d|3[01])|100\.(?:6[4-9]|[7-9]\d|1[01]\d|12[0-7]))\./
const PRIVATE_IPV6 = /^\[(?:::1?\]|::ffff:|f[cd]|fe[89ab])/
/** No name without a dot, and none with these ends, leads out into the internet. */
const PRIVATE_NAME = /^[^.[]+$|\.(?:localhost|local|lan|internal|home\.arpa)$/
const OWN_NAME = /^localhost$|\.(?:localhost|local)$/

function leadsClose(address: string, names: RegExp): boolean {
  const host = URL.parse(address)?.hostname.toLowerCase()
  if (!host)
    return false
  const isNumeric = /^\d+(?:\.\d+){3}$/.test(host)
  return names.test(host) || PRIVATE_IPV6.test(host) || (isNumeric && PRIVATE_HOST.test(host))
}

/** Whether an address leads to this machine or its own network. */
export const isLocalHost = (address: string): boolean => leadsClose(address, PRIVATE_NAME)

/** Whether an engine of the user's own answers there. Behind other names of the own network there may be a company's gateway to outside models. */
export const isOwnEngine = (address: string): boolean => leadsClose(address, OWN_NAME)
