import type { MaybeRefOrGetter, Ref } from 'vue'
import { ref, toValue, watch } from 'vue'

/** True while the picture at the address is still on its way; false once it is there or has failed. */
export function useImageLoadingState(address: MaybeRefOrGetter<string | null | undefined>): Ref<boolean> {
  const isLoading = ref(false)
  watch(() => toValue(address), (source, _, onCleanup) => {
    isLoading.value = Boolean(source)
    if (!source)
      return
    const image = new Image()
    image.onload = image.onerror = () => (isLoading.value = false)
    image.src = source
    onCleanup(() => (image.onload = image.onerror = null))
  }, { immediate: true })
  return isLoading
}
