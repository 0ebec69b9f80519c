import type { IconifyJSON } from '@iconify/vue'
import { addAPIProvider, setCustomIconsLoader } from '@iconify/vue'
import { once } from '#shared/once.ts'

const sets: Record<string, () => Promise<{ default: unknown }>> = {
  'tabler': () => import('@iconify-json/tabler/icons.json'),
  'file-icons': () => import('@iconify-json/file-icons/icons.json'),
  'ph': () => import('@iconify-json/ph/icons.json'),
  'svg-spinners': () => import('@iconify-json/svg-spinners/icons.json'),
}

/**
 * Icons named in the source come with the page. Any other (chosen by a user, named in stored data)
 * is taken from its whole set, a chunk that is fetched once; nothing is asked of the network.
 */
export function installIconSets(): void {
  addAPIProvider('', { resources: [] })
  for (const [prefix, load] of Object.entries(sets)) {
    const loadWhole = once(async () => (await load()).default as IconifyJSON)
    setCustomIconsLoader(loadWhole, prefix)
  }
}
