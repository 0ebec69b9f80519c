import type { FooterEntry } from '#ui/core/room.ts'
import { useRoute, useRouter } from 'vue-router'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'

/** Leads to the program's areas, from the sidebar as from the rail. */
export function useEntryNavigation() {
  const route = useRoute()
  const router = useRouter()
  const lock = useWorkspaceLockStore()
  return {
    isCurrent: ({ route: path }: FooterEntry): boolean => path !== undefined && (route.path === path || route.path.startsWith(`${path}/`)),
    /** The dialogs show what belongs to the workspace, and would only come up once it is unlocked. */
    isBlocked: ({ open }: FooterEntry): boolean => open !== undefined && lock.isWorkspaceLocked,
    async openEntry({ route: path, open }: FooterEntry): Promise<void> {
      await (path ? router.push(path) : open?.())
    },
  }
}
