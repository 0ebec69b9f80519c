import type { ImportProgress } from '../../localEngine.ts'
import { defineStore } from 'pinia'
import { reactive } from 'vue'

interface RunningImport extends ImportProgress { name: string, cancel: () => void }

/** What is being imported, by where it goes; one at a time for each. It goes on while its drawer is closed. */
export const useImportsStore = defineStore('modelImports', () => ({ running: reactive(new Map<string, RunningImport>()) }))
