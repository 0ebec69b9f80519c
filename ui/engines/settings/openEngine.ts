import type { ModelEngine } from '#shared/engines/modelDownload.ts'
import { ref } from 'vue'

/** The engine whose settings are shown, for the line above them. */
export const openEngine = ref<ModelEngine>()
