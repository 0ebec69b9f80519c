import type { LoginTexts } from '#shared/channels/tools.ts'

/** What the user's browser shows when it comes back from a login. The page replaces them by those of its language. */
export const loginTexts: LoginTexts = {
  complete: 'Authorization complete.',
  close: 'You may close this window.',
  failed: 'Authorization failed.',
  denied: 'The login succeeded, but the service denied this account access to its tools. Check that the account has this access or the plan that it needs.',
  more: 'Additional authorization required.',
  moreHelp: 'Additional permissions are required. Continue the new authorization step in your browser.',
  unverified: 'Authorization completed, but access could not be verified yet.',
  unverifiedHelp: 'Authorization completed, but MCP access could not be verified yet. Return to the app and try the tool once to confirm access.',
}
