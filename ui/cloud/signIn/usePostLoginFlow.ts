import type { RouteLocationRaw } from 'vue-router'
import type { CascadeStatus } from './loadStartupDataCascade.ts'
import { readonly, ref } from 'vue'
import { useRouter } from 'vue-router'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { logError } from '#ui/core/log/log.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { hasAnyModelProvider } from '#ui/models/registry/hasAnyModelProvider.ts'
import { loadStartupDataCascade } from './loadStartupDataCascade.ts'

/** The text for each is `cloud.loading.<status>`. */
type PostLoginStatus = CascadeStatus | 'idle' | 'checking-providers' | 'redirecting' | 'complete' | 'error'

/** Gives the user time to read the last text. */
const LAST_STEP_MS = 300

interface PostLoginOptions {
  /** The page from which the user came. */
  redirect?: string
  /** False once the user has left the sign-in page: they stay where they are. */
  isAwaited: () => boolean
}

/** What happens between a sign-in and the first page. */
export function usePostLoginFlow() {
  const router = useRouter()
  const projects = useConversationTextProjectsStore()
  const status = ref<PostLoginStatus>('idle')

  /** A new conversation needs a model. */
  async function findDestination(redirect?: string): Promise<RouteLocationRaw> {
    if (redirect?.startsWith('/'))
      return redirect
    return await hasAnyModelProvider() ? conversationRoute({ projectId: projects.defaultProjectId ?? undefined }) : '/welcome'
  }

  return {
    status: readonly(status),
    /** Loads first what depends on the account. */
    async executePostLoginFlow({ redirect, isAwaited }: PostLoginOptions): Promise<void> {
      try {
        await loadStartupDataCascade(next => status.value = next)
        status.value = 'checking-providers'
        const destination = await findDestination(redirect)
        status.value = 'redirecting'
        await new Promise(resolve => setTimeout(resolve, LAST_STEP_MS))
        status.value = 'complete'
        if (isAwaited())
          await router.replace(destination)
      }
      catch (error) {
        status.value = 'error'
        logError('[POST-LOGIN] Error in post-login flow:', error)
      }
    },
    quickPostLoginCheck: async (redirect?: string): Promise<unknown> => router.replace(await findDestination(redirect)),
  }
}
