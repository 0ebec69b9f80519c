import { isSameContent } from '#ui/core/json.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { AccountApiError } from '../account/accountApiFetch.ts'
import { getAccountAccessToken } from '../account/accountSessionStore.ts'
import { useLastAnswersStore } from '../account/lastAnswersStore.ts'

/** How long the user's own models wait for those of the team. */
const PATIENCE_MS = 3_000

let isSilent = false
/** Questions whose late answers have loaded the models again; else a slow service would do so for ever. */
const broughtLate = new Set<string>()

/** A refusal is an answer, too: the service is within reach. */
const isRefusal = (error: unknown) => error instanceof AccountApiError && error.status < 500

/**
 * What the account service answers within seconds, else what it said last, else nothing. When something new
 * arrives later, the models are loaded again, which asks again. Nobody waits for a service that was silent before.
 */
export async function askSoon<T>(question: string, ask: () => Promise<T>): Promise<T | undefined> {
  const token = await getAccountAccessToken()
  if (!token)
    return undefined
  const answers = useLastAnswersStore()
  const last = await answers.find(question) as T | undefined
  const isSameAccount = async () => await getAccountAccessToken() === token

  let isLate = false
  const asked = ask().then(async (answer) => {
    isSilent = false
    void answers.keep(question, answer, token)
    if (isLate && !isSameContent(answer, last) && !broughtLate.has(question) && await isSameAccount()) {
      broughtLate.add(question)
      void useLanguageModelsRegistryStore().loadLanguageModels(true)
    }
    return answer
  }, async (error) => {
    if (!isRefusal(error)) {
      isSilent = true
      // Asking may have ended the session.
      return await isSameAccount() ? last : undefined
    }
    void answers.keep(question, undefined, token)
    throw error
  })
  let patience: ReturnType<typeof setTimeout> | undefined
  const giveUp = new Promise<T | undefined>((resolve) => {
    patience = setTimeout(() => {
      isLate = isSilent = true
      resolve(last)
    }, isSilent ? 0 : PATIENCE_MS)
  })
  return Promise.race([asked, giveUp]).finally(() => clearTimeout(patience))
}
