import type { Room } from '#ui/core/room.ts'
import { SIGN_IN_PATH } from './account/signInPath.ts'
import { teamSharing } from './sharing/teamSharing.ts'
import { useSignInStore } from './signIn/signInStore.ts'
import { teamProviders, teamSearchProviders } from './team/teamAnswers.ts'

/** The user's account at the maker's service, and what a team shares. Opened only where there is such a service. */
export const cloud: Room = {
  name: 'cloud',
  pages: [
    { path: SIGN_IN_PATH, layout: 'guest', page: () => import('./signIn/SignInPage.vue') },
    { path: '/unauthorized', layout: 'guest', page: () => import('./signIn/UnauthorizedPage.vue') },
  ],
  sidebarFoot: [() => import('./account/AccountRow.vue')],
  // The answer to a sign-in may arrive on any page.
  startUp: { account: () => void useSignInStore() },
  answers: { teamProviders, teamSearchProviders, teamSharing },
}
