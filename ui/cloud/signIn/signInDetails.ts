/*
 * Keeps the sign-in details as one JSON setting and reads them back through a schema, so callers
 * get complete details or undefined.
 */
import { z } from 'zod'
import { logError } from '#ui/core/log/log.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { fetchSettingAsJson, saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'

/** What the user enters once. Address and client ID come from the administrators of the organization's accounts. */
const signInDetails = z.object({ email: z.string(), issuerUrl: z.string(), clientId: z.string() })
export type SignInDetails = z.infer<typeof signInDetails>

export async function readSignInDetails(): Promise<SignInDetails | undefined> {
  const stored = await fetchSettingAsJson(SETTINGS_KEYS.SIGN_IN)
  // Stored values that lack a field or have a wrong type give undefined here instead of an error.
  return stored.isOk ? signInDetails.safeParse(stored.value).data : undefined
}

export async function keepSignInDetails(details: SignInDetails): Promise<void> {
  const saved = await saveSettingValueByKey(SETTINGS_KEYS.SIGN_IN, JSON.stringify(details))
  // A failed save is logged and not thrown, so the sign-in goes on without it.
  if (saved.isErr)
    logError('Where to sign in could not be kept', saved.error)
}
