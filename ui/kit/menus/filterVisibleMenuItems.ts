interface MenuItem {
  hide?: boolean
  visible?: boolean | (() => boolean)
  items?: MenuItem[]
  separator?: boolean
}

const isShown = ({ hide, visible }: MenuItem) => !hide && (typeof visible === 'function' ? visible() : visible) !== false

/** A menu without its hidden items, the submenus that are empty without them, and separators that separate nothing. */
export function filterVisibleMenuItems<T extends MenuItem>(items: readonly T[]): T[] {
  const kept: T[] = []
  for (const item of items.filter(isShown)) {
    const previous = kept.at(-1)
    const submenu = item.items && filterVisibleMenuItems(item.items)
    if (submenu?.length === 0 || (item.separator && (!previous || previous.separator)))
      continue
    kept.push(submenu ? { ...item, items: submenu } : item)
  }
  if (kept.at(-1)?.separator)
    kept.pop()
  return kept
}
