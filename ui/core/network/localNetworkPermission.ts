import { isRunningAsApp } from '../desktop.ts'
import { t } from '../i18n/i18n.ts'
import { formatSentences } from '../i18n/languageFormats.ts'
import { isThisMachine } from '../texts/webAddresses.ts'

/** What a browser asks its user before a page may reach this address; nothing for one of the web. */
function permissionFor(address: string): string | undefined {
  if (isThisMachine(address))
    return 'loopback-network'
  const hostname = URL.parse(address)?.hostname ?? ''
  return /^(?:10|192\.168|169\.254|172\.(?:1[6-9]|2\d|3[01]))\.|^\[f[cde]|\.local$/.test(hostname) ? 'local-network' : undefined
}

/** A request that the browser held back looks like any failed one. Where it may have done so, the message says it. */
export async function withPermissionHint(message: string, address: string): Promise<string> {
  const name = isRunningAsApp ? undefined : permissionFor(address)
  // Browsers that do not ask do not know the name either.
  const state = name && await navigator.permissions?.query({ name: name as PermissionName }).then(status => status.state, () => undefined)
  return !state || state === 'granted' ? message : formatSentences([/[.。]$/.test(message) ? message : `${message}.`, t('connection.browserAsks')])
}
