import type { ContextExplorerGuide } from './modes/explorerModes.ts'
import type { ContextExplorerSimulator } from './useContextExplorerSimulator.ts'
import { onScopeDispose, watch } from 'vue'
import { onBeforeRouteLeave, useRoute } from 'vue-router'
import { toExplorerQuery } from './explorerAddress.ts'

/** A slider changes faster than browsers let a page change its address. */
const WRITE_DELAY = 300

/** Keeps the page's address and what the page shows the same, so that the address can be shared. `onOpen` hears of every link that is taken over. */
export function useExplorerAddress(simulator: ContextExplorerSimulator, guide: ContextExplorerGuide, onOpen: () => void): void {
  const route = useRoute()
  const { path } = route
  const shownAddress = () => JSON.stringify(toExplorerQuery(simulator.state, guide.mode))
  let timer: ReturnType<typeof setTimeout> | undefined
  let written = ''

  function open(): void {
    onOpen()
    const { hasValidEngineQuery } = simulator.syncFromUrl()
    Object.assign(guide, { mode: simulator.readModeFromUrl() ?? 'welcome', engineSelected: hasValidEngineQuery, step: 0 })
  }
  open()

  watch(shownAddress, () => {
    clearTimeout(timer)
    timer = setTimeout(() => {
      // Another page may be open by now, and would get this address.
      if (route.path !== path)
        return
      written = shownAddress()
      void simulator.updateUrl(guide.mode)
    }, WRITE_DELAY)
  })
  // Another link to this page, or a step back to one, finds the page open.
  watch(() => route.query, (query) => {
    if (route.path !== path || JSON.stringify(query) === written)
      return
    clearTimeout(timer)
    open()
  })
  // While the next page is being loaded, a new address would cancel that.
  onBeforeRouteLeave(() => clearTimeout(timer))
  onScopeDispose(() => clearTimeout(timer))
}
