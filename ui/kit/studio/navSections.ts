/** An entry of a studio's navigation; its key is the route segment below the studio's address. */
export interface ShellNavItem {
  key: string
  label: string
  icon: string
  group?: string
  /** Room for a ring at the end of the row. */
  progress?: { active: boolean, value: number, label: string, hasFailed?: boolean }
}

export interface NavSection { group?: string, items: ShellNavItem[] }

/** Cuts the list wherever the group changes; the order stays, and groups that lie apart are not joined. */
export function cutNavSections(items: ShellNavItem[]): NavSection[] {
  const sections: NavSection[] = []
  for (const item of items) {
    const last = sections.at(-1)
    if (last && last.group === item.group)
      last.items.push(item)
    else
      sections.push({ group: item.group, items: [item] })
  }
  return sections
}

export function isNavItemActive(path: string, basePath: string, key: string): boolean {
  return path === `${basePath}/${key}` || path.startsWith(`${basePath}/${key}/`)
}
