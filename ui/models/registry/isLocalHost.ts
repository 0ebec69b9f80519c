const PRIVATE_HOST = /^(?:127|10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\./

/** Whether an address leads to this machine or its own network. */
export function isLocalHost(address: string): boolean {
  const host = URL.parse(address)?.hostname.toLowerCase()
  if (!host)
    return false
  const isNumeric = /^\d+(?:\.\d+){3}$/.test(host)
  return host === 'localhost' || /\.(?:localhost|local)$/.test(host) || ['::1', '[::1]'].includes(host) || (isNumeric && PRIVATE_HOST.test(host))
}
