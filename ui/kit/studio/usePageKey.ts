import { ref, watch } from 'vue'
import { useRoute } from 'vue-router'

/** The key of a studio's page, which grows with each address that is opened. A new thing that gets its address when it is saved stays on its page. */
export function usePageKey(section: () => string) {
  const route = useRoute()
  const pageKey = ref(0)
  let keptFor: string | undefined
  watch(() => route.fullPath, () => {
    if (section() !== keptFor)
      pageKey.value++
    keptFor = undefined
  })
  return {
    pageKey,
    /** To be called before the address becomes that of a new item. */
    keepPageFor: (id: string): void => void (keptFor = id),
  }
}
