import type { AccountSession } from '#shared/channels/signIn.ts'
import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import { logError } from '#ui/core/log/log.ts'
import { isAccountOffered } from './isAccountOffered.ts'

/** Who is signed in. The desktop process keeps it among the device's secrets. */
export const useAccountSessionStore = defineStore('accountSession', () => {
  const session = shallowRef<AccountSession>()
  let reading: Promise<void> | undefined

  async function read(): Promise<void> {
    // When the secrets cannot be read, the user counts as signed out.
    session.value = await globalThis.desktopApi!.get('account:getSession')
      .catch(error => logError('The account\'s session could not be read', error) as undefined)
  }

  /** Reads one after the other, so that the newest state stays. */
  const refresh = (): Promise<void> => reading = (reading ?? Promise.resolve()).then(read)

  async function ensureLoaded(): Promise<AccountSession | undefined> {
    if (isAccountOffered())
      await (reading ?? refresh())
    return session.value
  }

  if (isAccountOffered()) {
    globalThis.desktopApi!.on('sso:backendSuccess', refresh)
    // This event also follows a failed sign-in, which leaves the session as it is.
    globalThis.desktopApi!.on('sso-status-changed', refresh)
  }

  return { session, refresh, ensureLoaded }
})

/** Nothing while nobody is signed in. */
export const getAccountAccessToken = async (): Promise<string | undefined> => (await useAccountSessionStore().ensureLoaded())?.accessToken

export async function getAccountAuthHeaders(): Promise<Record<string, string>> {
  const token = await getAccountAccessToken()
  return token ? { Authorization: `Bearer ${token}` } : {}
}
