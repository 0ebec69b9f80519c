import type { Ref } from 'vue'
import type { ContextMenuEvent } from './TieredMenuCustom.vue'
import { getCurrentScope, onScopeDispose, toRaw } from 'vue'

/** Any menu or pop-up that can be told to go away. */
interface HideableMenu { hide: () => void, hideImmediately?: () => void }
type MenuRef = Readonly<Ref<HideableMenu | null | undefined>>

/** One set for the whole page, so that two context menus are never open together. */
const menus = new Set<MenuRef>()

export function useContextMenuRegistry() {
  function registerMenuRef(menu: MenuRef): void {
    menus.add(toRaw(menu))
    if (getCurrentScope())
      onScopeDispose(() => menus.delete(toRaw(menu)))
  }

  function hideOtherMenus(except?: MenuRef): void {
    for (const menu of menus) {
      if (menu === toRaw(except) || !menu.value)
        continue
      if (menu.value.hideImmediately)
        menu.value.hideImmediately()
      else
        menu.value.hide()
    }
  }

  /** For a right-click listener: the menu opens at the element that carries the listener. */
  function handleContextMenu<T>(event: MouseEvent, item: T, open: (event: ContextMenuEvent, item: T) => void): void {
    event.preventDefault()
    event.stopPropagation()
    hideOtherMenus()
    open(Object.assign(event, { anchorTarget: event.currentTarget }), item)
  }

  return { handleContextMenu, registerMenuRef, hideOtherMenus }
}
