import type { DropdownMenuItem } from '@nuxt/ui'
import type { StyleValue } from 'vue'

type RowCommand = (event: Event, id: string | undefined) => void

/** A small button at the end of a menu row. */
export interface MenuRowAction {
  id: string
  icon: string
  tooltip?: string
  visible?: () => boolean
  command: RowCommand
}

/** One row of any menu of the program. */
export interface MenuItem {
  id?: string
  label?: string | (() => unknown)
  /** A second, quieter text below the label. */
  description?: string
  icon?: string
  iconClass?: string
  iconStyle?: StyleValue
  checked?: boolean | (() => boolean)
  checkIcon?: string
  command?: (choice: { originalEvent: Event, item: MenuItem }) => void
  /** Exactly true: choosing the row leaves the menu open. */
  keepOpenOnClick?: boolean
  items?: MenuItem[]
  class?: string
  statusIndicator?: { label: string, dotClass?: string, visible?: boolean }
  /** Gives status dot and arrow a column each, in line with the rows around. */
  trailingMetaLayout?: 'split-addon-status'
  actions?: MenuRowAction[]
  editCommand?: RowCommand
  deleteCommand?: RowCommand
  visible?: boolean | (() => boolean)
  disabled?: boolean | (() => boolean)
  separator?: boolean
  /** Keys that do the same as the row, shown at its end. */
  kbds?: string[]
  /** "error" for what destroys. */
  color?: DropdownMenuItem['color']
}

/** A row of the control kit's menu that remembers the item it draws. */
export type MenuRow = DropdownMenuItem & { source: MenuItem }

const answer = (value: boolean | (() => boolean) | undefined): boolean | undefined => typeof value === 'function' ? value() : value

export function menuItemLabel({ label }: MenuItem): string {
  const text = typeof label === 'function' ? label() : label
  return typeof text === 'string' ? text : ''
}

export const isMenuItemChecked = ({ checked }: MenuItem): boolean => answer(checked) === true

/** A separator is shown only between two rows. */
function partsRows({ separator }: MenuItem, at: number, shown: MenuItem[]): boolean {
  return !separator || (at < shown.length - 1 && !shown[at + 1]!.separator && shown.slice(0, at).some(item => !item.separator))
}

/** The items as the control kit's menu takes them. */
export function toMenuRows(items: MenuItem[]): MenuRow[] {
  return items.filter(item => answer(item.visible) !== false).filter(partsRows).map(item => item.separator
    ? { type: 'separator', source: item }
    : {
        source: item,
        label: menuItemLabel(item),
        color: item.color,
        class: item.class,
        disabled: answer(item.disabled),
        children: item.items?.length ? toMenuRows(item.items) : undefined,
        onSelect(event: Event) {
          if (item.keepOpenOnClick === true)
            event.preventDefault()
          item.command?.({ originalEvent: event, item })
        },
      })
}
