import { defineStore } from 'pinia'
import { isSameContent } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAccountSessionStore } from './accountSessionStore.ts'

/**
 * What the account service said last to who is signed in, for times in which it is silent. It may hold keys of
 * the team, so the desktop process keeps it among the device's secrets, and forgets it with the session.
 */
export const useLastAnswersStore = defineStore('lastAccountAnswers', () => {
  const sessions = useAccountSessionStore()
  let known: { accessToken: string, answers: Promise<Map<string, unknown>> } | undefined

  async function read(): Promise<Map<string, unknown>> {
    try {
      return new Map(Object.entries(await globalThis.desktopApi!.get('account:readAnswers')))
    }
    catch (error) {
      logError('The last answers of the account service could not be read', error)
      return new Map()
    }
  }

  return {
    /** Nothing while nobody is signed in. */
    async find(question: string): Promise<unknown> {
      const session = await sessions.ensureLoaded()
      if (session?.accessToken !== known?.accessToken)
        known = session && { accessToken: session.accessToken, answers: read() }
      return (await known?.answers)?.get(question)
    },
    /** `accessToken` is that of the question. Nothing as an answer forgets the last one. */
    async keep(question: string, answer: unknown, accessToken: string): Promise<void> {
      const answers = known?.accessToken === accessToken ? await known.answers : undefined
      if (!answers || isSameContent(answers.get(question), answer))
        return
      answers.set(question, answer)
      await globalThis.desktopApi!.sendAndReceive('account:keepAnswers', { accessToken, answers: Object.fromEntries(answers) }).catch(error => logError('The account service\'s answer could not be kept', error))
    },
  }
})
