import { onScopeDispose, watchEffect } from 'vue'

const PROGRAM = 'Vorn Studio'
let shownPage: symbol | undefined

/** Names the browser's tab, or the program's window, after what the page shows. */
export function usePageTitle(title: () => string | undefined): void {
  const page = shownPage = Symbol('page')
  watchEffect(() => document.title = [title(), PROGRAM].filter(Boolean).join(' - '))
  // The next page may have set its title already.
  onScopeDispose(() => shownPage === page && (document.title = PROGRAM))
}
