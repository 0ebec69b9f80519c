import type { FooterEntry } from '#ui/core/room.ts'
import { useRoute, useRouter } from 'vue-router'

/** Leads to the program's areas, from the sidebar as from the rail. */
export function useEntryNavigation() {
  const route = useRoute()
  const router = useRouter()
  return {
    isCurrent: ({ route: path }: FooterEntry): boolean => path !== undefined && (route.path === path || route.path.startsWith(`${path}/`)),
    async openEntry({ route: path, open }: FooterEntry): Promise<void> {
      await (path ? router.push(path) : open?.())
    },
  }
}
