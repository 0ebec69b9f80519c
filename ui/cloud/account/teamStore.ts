/*
 * Loads the organization's teams on request and holds them for the current access token only. The
 * list is emptied as soon as the token changes.
 */
import type { Team } from './accountProfile.ts'
import { defineStore } from 'pinia'
import { shallowRef, watch } from 'vue'
import { z } from 'zod'
import { Result } from '#ui/core/result.ts'
import { accountApiFetch } from './accountApiFetch.ts'
import { teamList } from './accountProfile.ts'
import { useAccountSessionStore } from './accountSessionStore.ts'

/** All teams of the organization, for those who look after them. */
export const useTeamStore = defineStore('teamStore', () => {
  const allTeamList = shallowRef<Team[]>([])
  const sessions = useAccountSessionStore()
  const token = () => sessions.session?.accessToken
  watch(token, () => allTeamList.value = [], { flush: 'sync' })

  return {
    allTeamList,
    loadTeamList: (): Promise<Result<Team[]>> => Result.from(async () => {
      // Noted before the request, so that an answer for the former account is not stored under the
      // next one. The caller still receives it.
      const askedAs = token()
      const { data } = z.object({ data: teamList }).parse(await accountApiFetch('/team'))
      if (askedAs === token())
        allTeamList.value = data
      return data
    }),
  }
})
