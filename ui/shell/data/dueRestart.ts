import { shallowRef } from 'vue'

/** Once all data were replaced nothing can be saved until this has run. */
export const dueRestart = shallowRef<() => unknown>()
