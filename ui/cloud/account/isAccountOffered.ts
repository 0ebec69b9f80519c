import { hasAddress } from '#shared/addresses.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'

/** A sign-in needs the account service, and the web program to which the browser comes back. A browser alone has nowhere to keep the token. */
export const isAccountOffered = (): boolean => isRunningAsApp && hasAddress('accountApi') && hasAddress('webApp')
