import type { App } from 'vue'
import { vDimmable } from './dimmable.ts'
import { vHint } from './hint.ts'
import { installIconSets } from './icons/iconSets.ts'

/** What every screen may use without importing it: `v-hint`, `v-dimmable`, and icons of whole sets. */
export const kitPlugin = {
  install(app: App): void {
    app.directive('hint', vHint)
    app.directive('dimmable', vDimmable)
    installIconSets()
  },
}

declare module 'vue' {
  interface GlobalDirectives {
    vHint: typeof vHint
    vDimmable: typeof vDimmable
  }
}
