import { defineStore } from 'pinia'
import { isSameContent } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAccountSessionStore } from './accountSessionStore.ts'

/**
 * The account service's last answers to the signed-in user, for times when it does not answer. They may hold
 * keys of the team, so the desktop process keeps them among the device's secrets, and forgets them with the
 * session.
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
    /** Answers nothing while nobody is signed in. */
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
      await globalThis.desktopApi!.sendAndReceive('account:keepAnswers', { accessToken, answers: Object.fromEntries(answers) })
        .catch(error => logError('The account service\'s answer could not be kept', error))
    },
  }
})
