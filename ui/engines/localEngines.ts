import type { Component } from 'vue'
import type { ModelEngine } from '#shared/engines/modelDownload.ts'
import type { Lazy } from '#ui/core/room.ts'
import { useLlamaCppServiceStore } from './llamaCpp/llamaCppServiceStore.ts'

/** An engine that this program can install and run. */
export interface LocalEngine {
  id: ModelEngine
  /** Reactive. */
  isRunning: () => boolean
  /** Its page in the settings. */
  panel: Lazy<Component>
}

/** The settings show these, in this order. */
export const localEngines: LocalEngine[] = [
  { id: 'llamacpp', isRunning: () => useLlamaCppServiceStore().isRunning, panel: () => import('./settings/llamaCpp/LlamaCppPanel.vue') },
]
