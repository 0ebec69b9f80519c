import { z } from 'zod'
import { logError } from '#ui/core/log/log.ts'
import { SETTINGS_KEYS } from '#ui/core/settings/settingKeys.ts'
import { fetchSettingAsJson, saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'

/** Whoever runs the organization's accounts gives out address and client ID. They are asked for once. */
const signInDetails = z.object({ email: z.string(), issuerUrl: z.string(), clientId: z.string() })
export type SignInDetails = z.infer<typeof signInDetails>

export async function readSignInDetails(): Promise<SignInDetails | undefined> {
  const stored = await fetchSettingAsJson(SETTINGS_KEYS.SIGN_IN)
  return stored.isOk ? signInDetails.safeParse(stored.value).data : undefined
}

export async function keepSignInDetails(details: SignInDetails): Promise<void> {
  const saved = await saveSettingValueByKey(SETTINGS_KEYS.SIGN_IN, JSON.stringify(details))
  if (saved.isErr)
    logError('Where to sign in could not be kept', saved.error)
}
